// One record under one key of the SDK's database, as JSON.
//
//   PreferenceStore store(config_dir, "v2_user_info", delivery.storing_token());
//   store.save(record);
//   if (const auto loaded = store.load<UserV2Info>(); loaded && *loaded) use(**loaded);
//
// The database is opened when it is first needed; after a failure the next operation tries again. Each may
// wait for another program's lock until the token fires. The owner guards the store.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "storage/sqlite_storage.h"
#include "utils/expected.h"
#include "utils/json/json.h"

namespace talvo_sdk::user {

struct PreferenceStoreError {
  std::string text;
};

class PreferenceStore {
 public:
  template <typename Value>
  using Result = Expected<Value, PreferenceStoreError>;

  PreferenceStore(std::filesystem::path config_dir, std::string key, std::stop_token stop);

  // None when nothing is stored, or null.
  template <typename Record>
  Result<std::optional<Record>> load() {
    return read().and_then(
        [](const std::string& text) { return json::read<std::optional<Record>>(text).map_error(from_json); });
  }

  template <typename Record>
  Result<void> save(const Record& record) {
    return json::try_write(record).map_error(from_json).and_then(
        [this](const std::string& text) { return write(text); });
  }

  // Succeeds also when nothing is stored.
  Result<void> clear();

 private:
  static PreferenceStoreError from_json(const json::Error& error) { return {error.text}; }

  Result<void> open();
  Result<std::string> read();
  Result<void> write(const std::string& text);

  const std::filesystem::path config_dir_;
  const std::string key_;
  const std::stop_token stop_;
  std::unique_ptr<storage::SqliteStorage> storage_;
};

}  // namespace talvo_sdk::user
