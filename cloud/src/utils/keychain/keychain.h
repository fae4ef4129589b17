// Where the user's credential is kept: a store of secrets by service and account.
//
//   KeychainStore<UserCredential> store(account, "Talvo Safe Storage");
//   store.value = credential;
//   store.save();  // another store with the same names loads it
//
// The store is memory shared by the whole process. It is gone when the process ends, on purpose: nothing of
// it ever reaches a disk, and every process begins logged out.
//
// Entries may be used from any thread. A KeychainStore is a value of its owner, who guards it.
#pragma once

#include <optional>
#include <string>
#include <utility>

#include "utils/expected.h"
#include "utils/json/json.h"

namespace talvo_sdk::keychain {

struct KeychainError {
  std::string text;
  bool no_entry = false;  // nothing was stored: there is no error to speak of

  bool operator==(const KeychainError&) const = default;
};

// One entry. It need not exist.
class Keychain {
 public:
  Keychain(std::string account, std::string service)
      : account_(std::move(account)), service_(std::move(service)) {}

  Expected<std::string, KeychainError> load() const;
  void save(std::string text) const;
  Expected<void, KeychainError> clear() const;

 private:
  std::string account_;
  std::string service_;
};

// An entry that holds a record.
template <typename T>
class KeychainStore {
 public:
  KeychainStore(std::string account, std::string service) : entry_(std::move(account), std::move(service)) {}

  // Keeps the value that it has when there is none to load.
  Expected<void, KeychainError> load() {
    const auto text = entry_.load();
    if (!text) return Unexpected<KeychainError>(text.error());
    auto read = json::read<T>(*text);
    if (!read) return Unexpected<KeychainError>({std::move(read.error().text)});
    value = std::move(*read);
    return {};
  }

  Expected<void, KeychainError> save() const {
    if (!value) return Unexpected<KeychainError>({"Invalid KeychainStore Data"});
    auto text = json::try_write(*value);
    if (!text) return Unexpected<KeychainError>({std::move(text.error().text)});
    entry_.save(std::move(*text));
    return {};
  }

  // The value is gone even if there was no entry.
  Expected<void, KeychainError> clear() {
    value.reset();
    return entry_.clear();
  }

  std::optional<T> value;

 private:
  Keychain entry_;
};

}  // namespace talvo_sdk::keychain
