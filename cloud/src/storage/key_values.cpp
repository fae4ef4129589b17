// Texts under keys: the table "talvo_config", which the first write creates.
#include "storage/sqlite_storage.h"

namespace talvo_sdk::storage {
namespace {

Expected<std::vector<Row>, StorageError> put(SqliteStorage& storage, std::string_view sql,
                                             const Parameters& parameters) {
  auto result = storage.query_raw(sql, parameters);
  if (result || !result.error().is_lack_of_table()) return result;
  const auto created = storage.create_table(
      "talvo_config", {{"config_key", "TEXT PRIMARY KEY"}, {"config_value", "TEXT NOT NULL"}});
  if (!created) return Unexpected<StorageError>(created.error());
  return storage.query_raw(sql, parameters);
}

}  // namespace

Expected<void, StorageError> SqliteStorage::write(const std::string& key, const std::string& value) {
  return put(*this,
             "INSERT INTO talvo_config (config_key, config_value) VALUES (?, ?) "
             "ON CONFLICT (config_key) DO UPDATE SET config_value = excluded.config_value",
             {key, value})
      .map([](const auto&) {});
}

Expected<std::optional<std::string>, StorageError> SqliteStorage::read(const std::string& key) {
  const auto rows = select("talvo_config", {"config_value"}, "config_key = ?", {key});
  if (!rows && !rows.error().is_lack_of_table()) return Unexpected<StorageError>(rows.error());
  if (!rows || rows->empty()) return std::nullopt;
  return rows->front().at("config_value");
}

Expected<void, StorageError> SqliteStorage::clear(const std::string& key) {
  return remove("talvo_config", "config_key = ?", {key}).map([](std::size_t) {});
}

Expected<std::string, StorageError> SqliteStorage::put_if(const std::string& key, const std::string& expected,
                                                          const std::string& value) {
  return put(*this,
             "INSERT INTO talvo_config (config_key, config_value) VALUES (?1, ?2) "
             "ON CONFLICT (config_key) DO UPDATE SET "
             "config_value = CASE config_value WHEN ?3 THEN excluded.config_value ELSE config_value END "
             "RETURNING config_value",
             {key, value, expected})
      .map([](const std::vector<Row>& rows) { return rows.front().at("config_value"); });
}

}  // namespace talvo_sdk::storage
