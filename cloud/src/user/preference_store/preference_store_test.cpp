// A record in a real database, and a store that has none.
#include "user/preference_store/preference_store.h"

#include <gtest/gtest.h>

#include "support/files.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::user {
namespace {

TEST(PreferenceStore, KeepsARecordForTheNextStoreUntilItIsCleared) {
  const support::TemporaryDirectory directory;
  PreferenceStore store(directory.path(), "key", {});
  EXPECT_TRUE(store.clear());
  EXPECT_EQ(store.load<int>().value(), std::nullopt);
  EXPECT_TRUE(store.save(7));

  PreferenceStore next(directory.path(), "key", {});
  EXPECT_EQ(next.load<int>().value(), 7);
  EXPECT_FALSE(next.load<std::string>());
  EXPECT_TRUE(next.clear());
  EXPECT_EQ(store.load<int>().value(), std::nullopt);
}

TEST(PreferenceStore, FailsWithoutADatabaseUntilThereCanBeOne) {
  const support::TemporaryDirectory directory;
  support::write_file(directory.path() / "storage");
  PreferenceStore store(directory.path() / "storage", "key", {});
  EXPECT_EQ(store.save(7).error().text, "SQLite storage is unavailable (failed to initialize)");
  std::filesystem::remove(directory.path() / "storage");
  EXPECT_TRUE(store.save(7));
}

}  // namespace
}  // namespace talvo_sdk::user
