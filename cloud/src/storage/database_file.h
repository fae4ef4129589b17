// Opens the database file, and replaces one that is no database any more.
//
// What the file holds can be fetched again or done without, a file that never opens can't: so a file that is
// broken for good is deleted and created anew. Nothing else deletes it. A database that is locked, a full
// disk or a lack of file descriptors passes.
#pragma once

#include <filesystem>

#include "storage/connection.h"
#include "storage/storage_error.h"
#include "utils/expected.h"

namespace talvo_sdk::storage {

// Any number of threads and processes may do this at once.
Expected<Connection, StorageError> open_database(const std::filesystem::path& path);

}  // namespace talvo_sdk::storage
