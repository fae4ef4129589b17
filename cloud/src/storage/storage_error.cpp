// The texts of storage errors.
#include "storage/storage_error.h"

namespace talvo_sdk::storage {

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
