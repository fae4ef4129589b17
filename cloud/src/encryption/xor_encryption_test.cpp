// Scrambled texts, and what becomes of them when the key is missing, broken or made by several at once.
#include "encryption/xor_encryption.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "support/temporary_directory.h"

namespace talvo_sdk::encryption {
namespace {

using Kind = EncryptionError::Kind;
using testing::StartsWith;

class Scrambler : public testing::Test {
 protected:
  std::shared_ptr<storage::SqliteStorage> open() const {
    return storage::SqliteStorage::open(directory_.path()).value();
  }

  const support::TemporaryDirectory directory_;
  const std::shared_ptr<storage::SqliteStorage> storage_ = open();
};

TEST_F(Scrambler, KeepsTheFormOfStoredRows) {
  ASSERT_TRUE(storage_->write("telemetry_metadata", "AAECAwQFBgcICQoLDA0ODw=="));
  XorEncryption scrambler(storage_);
  ASSERT_TRUE(scrambler.generate_key());
  const std::pair<const char*, const char*> cases[] = {
      {"0123456789abcdefXYZ", "MDAwMDAwMDAwMGtpb2lraVhYWA=="}, {"", ""}, {"ü", "w70="}};
  for (const auto& [plain, scrambled] : cases) {
    EXPECT_EQ(scrambler.encrypt_with_key(plain).value(), scrambled);
    EXPECT_EQ(scrambler.decrypt_with_key(scrambled).value(), plain);
  }
  EXPECT_EQ(scrambler.decrypt_with_key("/w==").error().kind, Kind::DecryptError);

  const auto corrupted = scrambler.decrypt_with_key("%%%");
  EXPECT_EQ(corrupted.error().kind, Kind::DataCorrupted);
  EXPECT_THAT(corrupted.error().text(),
              StartsWith("Data corrupted - encrypted with lost key (key regenerated): "
                         "Base64 decode failed, key regenerated: "));
  EXPECT_EQ(storage_->read("telemetry_metadata").value(), "AAECAwQFBgcICQoLDA0ODw==");
}

TEST_F(Scrambler, ReplacesAKeyThatIsNone) {
  for (const std::string broken : {"", "%%%", "AAE", "AA\xff="}) {
    ASSERT_TRUE(storage_->write("telemetry_metadata", broken));
    XorEncryption scrambler(storage_);
    EXPECT_EQ(scrambler.decrypt_with_key("AAAA").error().kind, Kind::DataCorrupted)
        << "scrambled with a lost key";
    EXPECT_EQ(storage_->read("telemetry_metadata").value()->size(), 24);
    EXPECT_EQ(XorEncryption(storage_).decrypt_with_key(scrambler.encrypt_with_key("x").value()).value(), "x");
  }
}

TEST_F(Scrambler, AgreesOnOneKeyWithAllThatStartTogether) {
  std::vector<std::string> scrambled(8);
  {
    std::vector<std::jthread> threads;
    for (std::string& text : scrambled) {
      threads.emplace_back([&] { text = XorEncryption(open()).encrypt_with_key("text").value(); });
    }
  }
  XorEncryption reader(storage_);
  for (const std::string& text : scrambled) EXPECT_EQ(reader.decrypt_with_key(text).value(), "text");
}

TEST_F(Scrambler, LosesNothingWhenTheKeyComesLate) {
  const std::string scrambled = XorEncryption(storage_).encrypt_with_key("text").value();
  XorEncryption late(storage_);
  ASSERT_TRUE(storage_->execute_raw("ALTER TABLE talvo_config RENAME TO hidden"));
  ASSERT_TRUE(
      storage_->execute_raw("CREATE VIEW talvo_config AS "
                            "SELECT config_key, abs(-9223372036854775808) AS config_value FROM hidden"));
  EXPECT_THAT(late.generate_key().error().text(),
              StartsWith("Key storage error: Failed to read key from storage: Database error: "));
  ASSERT_TRUE(storage_->execute_raw("DROP VIEW talvo_config"));
  ASSERT_TRUE(storage_->execute_raw("ALTER TABLE hidden RENAME TO talvo_config"));
  EXPECT_EQ(late.decrypt_with_key(scrambled).value(), "text");
}

}  // namespace
}  // namespace talvo_sdk::encryption
