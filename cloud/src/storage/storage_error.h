// Why the database refused.
#pragma once

#include <cstdint>
#include <string>

namespace talvo_sdk::storage {

struct StorageError {
  enum class Kind : std::uint8_t {
    DatabaseError,        // what SQLite says
    InitializationError,  // there is no database to work with
    InvalidQuery,
    TransactionError,
  };

  Kind kind;
  std::string detail;

  // The table is missing, or lacks a column. SqliteStorage::create_table mends both.
  bool is_lack_of_table() const;

  // "Database error: no such table: events"
  std::string text() const;
};

}  // namespace talvo_sdk::storage
