// An exception that is wrapped keeps its text, so the caller finds the first reason inside the last.
#include "common/scrambler/xor_encryption.h"

#include <nlohmann/json.hpp>
#include <tuple>

#include "common/base64.h"
#include "common/log.h"
#include "common/machine_info.h"

namespace talvo::crypto {
namespace {

constexpr std::string_view kPrefix = "TALVO:";
constexpr std::string_view kBase64Characters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
constexpr std::size_t kShortestKey = 6;

// With another one, no message that has been scrambled so far can be read.
constexpr std::string_view kKeyConstant = "q7Lw+Zc2#hT9vRm!e4K";
static_assert(kKeyConstant.size() == 19);

std::string Xor(std::string_view data, std::string_view key) {
  if (data.empty()) throw std::invalid_argument("Data cannot be empty");
  std::string result(data);
  for (std::size_t i = 0; i < result.size(); ++i)
    result[i] = static_cast<char>(result[i] ^ key[i % key.size()]);
  return result;
}

std::string MachineKey() try {
  const std::string name = MachineInfo("1.0.0").machine_name;
  if (name.empty()) throw std::runtime_error("Failed to resolve machine name for encryption key");
  return XorEncryption::ProcessKey(name);
} catch (const std::exception& error) {
  Log().error("XorEncryption: Failed to generate encryption key: {}", error.what());
  throw EncryptionException(std::string("Failed to generate encryption key: ") + error.what());
}

std::string DecodeBehindPrefix(std::string_view text) try {
  return base64_decode(text.substr(kPrefix.size()));
} catch (const std::exception& error) {
  throw DecryptionException(std::string("Failed to decode base64 data: ") + error.what());
}

void RefuseBrokenJson(const std::string& plain) try {
  if (plain.starts_with('{') || plain.starts_with('[')) std::ignore = nlohmann::json::parse(plain);
} catch (const nlohmann::json::exception& error) {
  // The parser's own text would quote the message.
  Log().error("XorEncryption: Decrypted data appears to be JSON but is invalid: error {}", error.id);
  throw DecryptionException("Decrypted data appears to be JSON but is invalid (possible key mismatch)");
}

}  // namespace

XorEncryption::XorEncryption() : key_(MachineKey()) {}

std::string XorEncryption::EncryptMessage(std::string_view message) const try {
  return std::string(kPrefix) + (message.empty() ? "" : base64_encode(XorEncrypt(message)));
} catch (const std::exception& error) {
  Log().error("XorEncryption::EncryptMessage: Failed to encrypt message: {}", error.what());
  throw EncryptionException(std::string("Failed to encrypt message: ") + error.what());
}

std::string XorEncryption::DecryptMessage(std::string_view text) const try {
  if (!IsValidEncryptedFormat(text)) throw DecryptionException("Invalid encrypted message format");
  const std::string scrambled = DecodeBehindPrefix(text);
  if (scrambled.empty()) return "";
  std::string plain = XorDecrypt(scrambled);
  RefuseBrokenJson(plain);
  return plain;
} catch (const DecryptionException&) {
  throw;
} catch (const std::exception& error) {
  Log().error("XorEncryption::DecryptMessage: Failed to decrypt message: {}", error.what());
  throw DecryptionException(std::string("Failed to decrypt message: ") + error.what());
}

bool XorEncryption::CanDecryptData(std::string_view text) const try {
  DecryptMessage(text);
  return true;
} catch (const std::exception& error) {
  Log().debug("XorEncryption::CanDecryptData: Failed to decrypt: {}", error.what());
  return false;
}

std::string XorEncryption::ProcessMixedData(std::string_view text) const try {
  return IsEncryptedData(text) ? DecryptMessage(text) : std::string(text);
} catch (const DecryptionException& error) {
  Log().error("XorEncryption::ProcessMixedData: Failed to decrypt data that appeared encrypted: {}",
              error.what());
  throw;
} catch (const std::exception& error) {
  Log().error("XorEncryption::ProcessMixedData: Unexpected error: {}", error.what());
  throw DecryptionException(std::string("Unexpected error processing mixed data: ") + error.what());
}

bool XorEncryption::IsEncryptedData(std::string_view text) {
  return text.starts_with(kPrefix);
}

bool XorEncryption::IsValidEncryptedFormat(std::string_view text) try {
  if (!IsEncryptedData(text)) return false;
  // The decoder would also take the alphabet for URLs.
  if (text.find_first_not_of(kBase64Characters, kPrefix.size()) != std::string_view::npos) return false;
  DecodeBehindPrefix(text);
  return true;
} catch (const std::exception& error) {
  Log().debug("XorEncryption::IsValidEncryptedFormat: Exception during validation: {}", error.what());
  return false;
}

// ---- Bytes -----------------------------------------------------------------------------------------------

std::string XorEncryption::ProcessKey(std::string_view seed) {
  if (seed.empty()) throw EncryptionException("Key cannot be empty");
  std::string extended(seed);
  while (extended.size() < kShortestKey) extended += seed;
  return Xor(extended, kKeyConstant);
}

std::string XorEncryption::XorEncrypt(std::string_view data) const try {
  return Xor(data, key_);
} catch (const std::exception& error) {
  Log().error("XorEncryption::XorEncrypt: Failed to encrypt data: {}", error.what());
  throw EncryptionException(error.what());
}

std::string XorEncryption::XorDecrypt(std::string_view data) const try {
  return Xor(data, key_);
} catch (const std::exception& error) {
  Log().error("XorEncryption::XorDecrypt: Failed to decrypt data: {}", error.what());
  throw DecryptionException(error.what());
}

}  // namespace talvo::crypto
