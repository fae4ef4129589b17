// The logger of this folder's files.
#pragma once

#include "utils/log/log.h"

namespace talvo_sdk::storage {

inline const logging::Logger log("talvo_sdk::storage::sqlite_storage", "SqliteStorage");

}  // namespace talvo_sdk::storage
