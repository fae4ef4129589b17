// The key's way into the database and out of it, and the scrambling itself.
#include "encryption/xor_encryption.h"

#include "utils/log/log.h"
#include "utils/text/base64.h"
#include "utils/text/unicode.h"
#include "utils/text/uuid.h"

namespace talvo_sdk::encryption {
namespace {

using Kind = EncryptionError::Kind;
using Failure = Unexpected<EncryptionError>;

const logging::Logger log("talvo_sdk::encryption", "Encryption");

constexpr char kKeyEntry[] = "telemetry_metadata";

Expected<std::string, EncryptionError> decode_key(const std::string& stored) {
  if (stored.empty()) return Failure({Kind::InvalidKeyFormat, "Invalid key obfuscation length"});
  auto bytes = text::base64_decode(stored);
  if (!bytes) return Failure({Kind::Base64DecodeFailed, "Failed to decode key: " + bytes.error()});
  return *bytes;
}

// Returns the entry that stands afterwards. One that is damaged beyond being a text reads as empty, and so is never
// the one that was seen.
Expected<std::string, storage::StorageError> store_key(storage::SqliteStorage& storage,
                                                       const std::string& seen, const std::string& entry) {
  auto taken = storage.put_if(kKeyEntry, seen, entry);
  if (!taken || !taken->empty()) return taken;
  return storage.write(kKeyEntry, entry).map([&] { return entry; });
}

std::string combine(std::string bytes, std::string_view key) {
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(bytes[i] ^ key[i % key.size()]);
  return bytes;
}

}  // namespace

std::string EncryptionError::text() const {
  switch (kind) {
    case Kind::KeyStorageError:
      return "Key storage error: " + detail;
    case Kind::DecryptError:
      return "Decryption failed: " + detail;
    case Kind::InvalidKeyFormat:
      return "Invalid key format: " + detail;
    case Kind::Base64DecodeFailed:
      return "Base64 decoding error: " + detail;
    case Kind::DataCorrupted:
      return "Data corrupted - encrypted with lost key (key regenerated): " + detail;
  }
  return detail;
}

Expected<void, EncryptionError> XorEncryption::generate_key() {
  return load_or_make_key().map([](const Key&) {});
}

Expected<std::string, EncryptionError> XorEncryption::encrypt_with_key(std::string_view plain) {
  const auto key = current_key("Key missing during encrypt, regenerating...");
  if (!key) return Failure(key.error());
  return text::base64_encode(combine(std::string(plain), key->bytes));
}

Expected<std::string, EncryptionError> XorEncryption::decrypt_with_key(std::string_view scrambled) {
  const auto bytes = text::base64_decode(scrambled);
  if (!bytes) {
    log.warn("Base64 decode failed, regenerating key: {}", bytes.error());
    if (const auto loaded = load_or_make_key(); !loaded) return Failure(loaded.error());
    return Failure({Kind::DataCorrupted, "Base64 decode failed, key regenerated: " + bytes.error()});
  }
  const auto key = current_key("Key missing during decrypt, regenerating key...");
  if (!key) return Failure(key.error());
  if (key->is_new) return Failure({Kind::DataCorrupted, "Cannot decrypt: data was encrypted with lost key"});
  std::string plain = combine(*bytes, key->bytes);
  if (text::to_valid_utf8(plain) != plain) {
    return Failure({Kind::DecryptError, "Invalid UTF-8: scrambled with another key"});
  }
  return plain;
}

Expected<XorEncryption::Key, EncryptionError> XorEncryption::current_key(std::string_view warning) {
  if (std::string known = known_key(); !known.empty()) return Key{std::move(known), false};
  log.text(logging::Level::Warn, warning);
  return load_or_make_key();
}

std::string XorEncryption::known_key() {
  const std::lock_guard lock(mutex_);
  return key_;
}

// Several scramblers may find no key at once. All go on with the one that the database has taken. One that has a key
// already offers that: the file may have been replaced, and hold texts that were scrambled with it.
Expected<XorEncryption::Key, EncryptionError> XorEncryption::load_or_make_key() {
  const auto stored = storage_->read(kKeyEntry);
  if (!stored) {
    return Failure({Kind::KeyStorageError, "Failed to read key from storage: " + stored.error().text()});
  }
  const std::string entry = stored->value_or("");
  auto bytes = decode_key(entry);
  bool is_new = false;
  if (!bytes) {
    if (*stored) log.warn("Stored key is corrupted, regenerating: {}", bytes.error().text());
    const std::string known = known_key();
    const std::string offered = known.empty() ? text::new_uuid_bytes() : known;
    const auto taken = store_key(*storage_, entry, text::base64_encode(offered));
    if (!taken) {
      return Failure({Kind::KeyStorageError, "Failed to store encryption key: " + taken.error().text()});
    }
    bytes = decode_key(*taken);
    if (!bytes) return Failure(bytes.error());
    is_new = known.empty() && *bytes == offered;
  }
  const std::lock_guard lock(mutex_);
  key_ = *bytes;
  return Key{key_, is_new};
}

}  // namespace talvo_sdk::encryption
