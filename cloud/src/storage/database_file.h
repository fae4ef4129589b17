// Opens the database file, and replaces one that is no database any more.
//
// What the file holds can be fetched again or done without, a file that never opens can't: so a file that is
// broken for good is deleted and created anew. Nothing else deletes it. A database that is locked, a full
// disk or a lack of file descriptors passes, and a file that another user keeps to themselves stays.
#pragma once

#include <filesystem>
#include <stop_token>

#include "storage/connection.h"
#include "storage/storage_error.h"
#include "utils/expected.h"

namespace talvo_sdk::storage {

// How a file shows whether it is sound: Connection::check or check_all.
using Check = Expected<void, SqliteError> (Connection::*)();

// Any number of threads and processes may do this at once.
Expected<Connection, StorageError> open_database(const std::filesystem::path& path,
                                                 const std::stop_token& stop,
                                                 Check check = &Connection::check);

}  // namespace talvo_sdk::storage
