// The record's text in the database.
#include "user/preference_store/preference_store.h"

#include "utils/log/log.h"

namespace talvo_sdk::user {
namespace {

const logging::Logger log("talvo_sdk::user::preference_store", "PreferenceStore");

PreferenceStoreError from_storage(const storage::StorageError& error) {
  return {error.text()};
}

}  // namespace

PreferenceStore::PreferenceStore(std::filesystem::path config_dir, std::string key, std::stop_token stop)
    : config_dir_(std::move(config_dir)), key_(std::move(key)), stop_(std::move(stop)) {}

PreferenceStore::Result<void> PreferenceStore::open() {
  if (storage_) return {};
  auto opened = storage::SqliteStorage::open(config_dir_, stop_);
  if (!opened) {
    log.warn("Failed to open the database: {}", opened.error().text());
    return Unexpected<PreferenceStoreError>({"SQLite storage is unavailable (failed to initialize)"});
  }
  storage_ = std::move(*opened);
  return {};
}

PreferenceStore::Result<std::string> PreferenceStore::read() {
  return open()
      .and_then([this] { return storage_->read(key_).map_error(from_storage); })
      .map([](const std::optional<std::string>& text) { return text.value_or("null"); });
}

PreferenceStore::Result<void> PreferenceStore::write(const std::string& text) {
  return open().and_then([&] { return storage_->write(key_, text).map_error(from_storage); });
}

// The storage refuses to clear a key while it has no table for them.
PreferenceStore::Result<void> PreferenceStore::clear() {
  if (Result<void> opened = open(); !opened) return opened;
  if (const auto stored = storage_->read(key_); stored && !*stored) return {};
  return storage_->clear(key_).map_error(from_storage);
}

}  // namespace talvo_sdk::user
