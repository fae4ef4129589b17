// Scrambles the telemetry that waits in the database, so that nobody reads it at a glance.
//
//   XorEncryption scrambler(storage);
//   if (auto loaded = scrambler.generate_key(); !loaded) return loaded.error().text();
//   storage->insert("events", {{"event_json", scrambler.encrypt_with_key(json).value()}});
//
// A text becomes the base64 of its bytes, each combined by exclusive or with a byte of the key, again and
// again from the first to the last. The key is made once per installation and lies in the same database. So
// this keeps no secret from whoever has the file, and nothing that must stay secret may rely on it.
//
// Any thread may use a scrambler. All on one database have the same key.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "storage/sqlite_storage.h"
#include "utils/expected.h"

namespace talvo_sdk::encryption {

struct EncryptionError {
  enum class Kind : std::uint8_t {
    KeyStorageError,     // the database has refused
    DecryptError,        // the text was scrambled with another key
    InvalidKeyFormat,    // the stored key is none
    Base64DecodeFailed,  // the same
    DataCorrupted,       // no key will ever bring this text back
  };

  Kind kind;
  std::string detail;

  std::string text() const;
};

class XorEncryption {
 public:
  explicit XorEncryption(std::shared_ptr<storage::SqliteStorage> storage) : storage_(std::move(storage)) {}

  // Loads the key. A database without one gets the key that this scrambler has had so far, or else a new one. The
  // other two do the same as long as they have no key.
  Expected<void, EncryptionError> generate_key();

  Expected<std::string, EncryptionError> encrypt_with_key(std::string_view plain);
  Expected<std::string, EncryptionError> decrypt_with_key(std::string_view scrambled);

 private:
  struct Key {
    std::string bytes;
    bool is_new;  // whatever was scrambled before is lost
  };
  Expected<Key, EncryptionError> current_key(std::string_view warning);
  std::string known_key();
  Expected<Key, EncryptionError> load_or_make_key();

  const std::shared_ptr<storage::SqliteStorage> storage_;
  std::mutex mutex_;  // guards the key, never held while the database is in use
  std::string key_;   // empty: not loaded yet
};

}  // namespace talvo_sdk::encryption
