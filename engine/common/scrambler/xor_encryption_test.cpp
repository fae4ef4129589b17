// The form of scrambled messages, and what is refused.
#include "common/scrambler/xor_encryption.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/base64.h"
#include "common/machine_info.h"

namespace talvo::crypto {
namespace {

using namespace std::string_literals;
using ::testing::HasSubstr;
using ::testing::StrEq;
using ::testing::ThrowsMessage;

TEST(XorEncryption, GivesMessagesBack) {
  const XorEncryption scrambler;
  for (const std::string& message : {""s, "a"s, "grüß\0dich"s, R"({"a":[1]})"s, std::string(500, 'x')}) {
    const std::string scrambled = scrambler.EncryptMessage(message);
    EXPECT_TRUE(scrambler.CanDecryptData(scrambled));
    EXPECT_EQ(scrambler.DecryptMessage(scrambled), message);
    EXPECT_EQ(scrambler.ProcessMixedData(scrambled), message);
    EXPECT_EQ(scrambler.ProcessMixedData(message), message);
  }
  EXPECT_EQ(scrambler.EncryptMessage(""), "TALVO:");
}

TEST(XorEncryption, RepeatsAKeyMadeOfTheMachinesName) {
  const std::string key = XorEncryption::ProcessKey(MachineInfo("").machine_name);
  EXPECT_EQ(XorEncryption().EncryptMessage(std::string(2 * key.size(), '\0')),
            "TALVO:" + base64_encode(key + key));
}

TEST(XorEncryption, MakesTheSameKeysInEveryBuild) {
  EXPECT_EQ(XorEncryption::ProcessKey("ab"), "\x10\x55\x2d\x15\x4a\x38");
  for (const auto& [seed, key] : {std::pair{1, 6}, {3, 6}, {4, 8}, {5, 10}, {6, 6}, {40, 40}})
    EXPECT_EQ(XorEncryption::ProcessKey(std::string(seed, 'h')).size(), key);
  EXPECT_THROW(XorEncryption::ProcessKey(""), EncryptionException);
}

TEST(XorEncryption, RefusesTextsOfAnotherForm) {
  const XorEncryption scrambler;
  for (const char* text : {"", "TALVO", "talvo:YWJj", "TALVO:YW Jj", "TALVO:YW-_", "TALVO:YWJjZ"}) {
    EXPECT_FALSE(XorEncryption::IsValidEncryptedFormat(text)) << text;
    EXPECT_FALSE(scrambler.CanDecryptData(text)) << text;
    EXPECT_THAT(
        [&] { scrambler.DecryptMessage(text); },
        ThrowsMessage<DecryptionException>(StrEq("XOR Decryption failed: Invalid encrypted message format")));
  }
  EXPECT_THAT([&] { scrambler.ProcessMixedData(scrambler.EncryptMessage("{no JSON")); },
              ThrowsMessage<DecryptionException>(HasSubstr("possible key mismatch")));
  EXPECT_THAT([&] { scrambler.XorEncrypt(""); },
              ThrowsMessage<EncryptionException>(StrEq("XOR Encryption failed: Data cannot be empty")));
}

}  // namespace
}  // namespace talvo::crypto
