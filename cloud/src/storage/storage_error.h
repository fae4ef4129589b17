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

  bool is_missing_table() const { return detail.find("no such table") != std::string::npos; }

  // "Database error: no such table: events"
  std::string text() const;
};

}  // namespace talvo_sdk::storage
