// What the connections of this process to one database have in common.
#pragma once

#include <atomic>
#include <filesystem>
#include <shared_mutex>

namespace talvo_sdk::storage {

struct DatabaseUse {
  // Whether somebody has waited in vain for the database, and nothing has been written to it since.
  std::atomic<bool> patience_is_lost = false;

  // Held alone by whoever closes a connection, and shared by all who may be taking a lock on the file. When a process
  // closes a file, the system drops all locks that it has there. SQLite waits with that while another thread has one,
  // but not for one that is just being taken. Other processes would then roll back what is being written.
  std::shared_mutex closing;
};

// It stays until the process ends, and is the same for each name by which the file can be reached.
DatabaseUse& use_of(const std::filesystem::path& database);

}  // namespace talvo_sdk::storage
