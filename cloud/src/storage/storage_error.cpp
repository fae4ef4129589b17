// The texts of storage errors.
#include "storage/storage_error.h"

#include <algorithm>
#include <string_view>

namespace talvo_sdk::storage {

bool StorageError::is_lack_of_table() const {
  constexpr std::string_view kPhrases[] = {"no such table", "no such column", "has no column named"};
  return std::ranges::any_of(
      kPhrases, [this](std::string_view phrase) { return detail.find(phrase) != std::string::npos; });
}

std::string StorageError::text() const {
  switch (kind) {
    case Kind::DatabaseError:
      return "Database error: " + detail;
    case Kind::InitializationError:
      return "Database initialization failed: " + detail;
    case Kind::InvalidQuery:
      return "Invalid SQL query: " + detail;
    case Kind::TransactionError:
      return "Transaction error: " + detail;
  }
  return detail;
}

}  // namespace talvo_sdk::storage
