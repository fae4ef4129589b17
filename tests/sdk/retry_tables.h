// What waits in an SDK's storage directory to be sent. The SDK may be at work there meanwhile.
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <string>

#include "storage/sqlite_storage.h"

namespace talvo {

// The number of rows in each retry table that has any.
inline std::map<std::string, std::size_t> WaitingEvents(const std::filesystem::path& storage_dir) {
  const auto storage = talvo_sdk::storage::SqliteStorage::open(storage_dir).value();
  const auto tables =
      storage->select("sqlite_master", {"name"}, "type = 'table' AND sql LIKE '%retry_count%'");
  std::map<std::string, std::size_t> waiting;
  for (const talvo_sdk::storage::Row& table : tables.value()) {
    const std::string& name = table.at("name");
    if (const std::size_t rows = storage->select(name, {"id"}).value().size()) waiting[name] = rows;
  }
  return waiting;
}

}  // namespace talvo
