// Two stores on one entry, and what happens when there is nothing to load or to save.
#include "utils/keychain/keychain.h"

#include <gtest/gtest.h>

namespace talvo_sdk::keychain {
namespace {

struct Credential {
  std::string user;
  std::filesystem::path home;

  void fields(json::Fields& f) {
    f.required("user", user);
    f.required("home", home);
  }
};

const KeychainError kNoEntry{"No matching credential found", true};

TEST(KeychainStore, SharesEntriesByName) {
  KeychainStore<Credential> saved("ann", "Shared");
  saved.value = {"u", "/h"};
  ASSERT_TRUE(saved.save());

  KeychainStore<Credential> loaded("ann", "Shared");
  ASSERT_TRUE(loaded.load());
  EXPECT_EQ(loaded.value->user, "u");
  EXPECT_EQ(KeychainStore<Credential>("Shared", "ann").load().error(), kNoEntry);

  ASSERT_TRUE(saved.clear());
  EXPECT_EQ(loaded.load().error(), kNoEntry);
  EXPECT_EQ(loaded.value->user, "u") << "a failed load keeps the value";
  EXPECT_EQ(loaded.clear().error(), kNoEntry);
  EXPECT_FALSE(loaded.value);
}

TEST(KeychainStore, RefusesWhatIsNoRecord) {
  KeychainStore<Credential> store("ann", "Refused");
  EXPECT_EQ(store.save().error(), (KeychainError{"Invalid KeychainStore Data"}));
  store.value = {"u", "/\xFF"};
  EXPECT_EQ(store.save().error(), (KeychainError{"path contains invalid UTF-8 characters"}));
  EXPECT_EQ(store.load().error(), kNoEntry);

  Keychain("ann", "Refused").save(R"({"user":"SECRET"})");
  EXPECT_EQ(store.load().error(), (KeychainError{"missing field `home` at line 1 column 1"}));
  EXPECT_EQ(store.value->user, "u");
  EXPECT_TRUE(store.clear()) << "the entry outlives the test";
}

}  // namespace
}  // namespace talvo_sdk::keychain
