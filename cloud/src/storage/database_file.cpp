// When a database file is beyond repair, and how it is replaced while others use it.
#include "storage/database_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

#include "directory/directory.h"
#include "storage/log.h"

namespace talvo_sdk::storage {
namespace {

namespace fs = std::filesystem;

// Openers share this lock, and whoever replaces a broken file holds it alone. An open connection to the old
// file would otherwise take the new one's journal for its own and roll it back. The lock lies on the folder
// and works between threads as between processes.
class FolderLock {
 public:
  enum Kind { Shared = LOCK_SH, Exclusive = LOCK_EX };

  FolderLock(const fs::path& folder, Kind kind, Patience& patience)
      : folder_(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    for (int looks = 0; flock(folder_, kind | LOCK_NB) != 0 && errno == EWOULDBLOCK; ++looks) {
      held_by_another_ = !patience.sleep(looks);
      if (held_by_another_) break;
    }
  }
  ~FolderLock() {
    if (folder_ < 0) return;
    flock(folder_, LOCK_UN);  // a forked process may hold the descriptor too
    close(folder_);
  }
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

  // False also where the folder can't be locked at all.
  bool is_held_by_another() const { return held_by_another_; }

 private:
  const int folder_;
  bool held_by_another_ = false;
};

bool may_not_be_read(const SqliteError& error) {
  return error.code == SQLITE_CANTOPEN && error.system_error == EACCES;
}

bool is_own(const fs::path& path) {
  struct stat facts {};
  return stat(path.c_str(), &facts) == 0 && facts.st_uid == geteuid();
}

// Another user's file that this one may not read is sound, for all we know.
bool is_broken_for_good(const fs::path& path, const SqliteError& error) {
  return error.code == SQLITE_NOTADB || error.code == SQLITE_CORRUPT ||
         (may_not_be_read(error) && is_own(path));
}

// SQLite would let everybody read the file. It isn't made by opening it: to close it again would take away
// the locks that other threads may have on it by then.
void create_private_file(const fs::path& path) {
  log.info("Creating new database at: {}", path.native());
  mknod(path.c_str(), S_IFREG | talvo::platform::kPrivateFileMode, 0);
}

// Leaves nothing open when it fails.
Expected<Connection, SqliteError> open_and_check(const fs::path& path, const std::stop_token& stop,
                                                 Check check) {
  std::error_code unknown;
  if (!fs::exists(path, unknown)) create_private_file(path);
  auto connection = Connection::open(path, stop);
  if (!connection) return connection;
  if (auto sound = ((*connection).*check)(); !sound) return Unexpected<SqliteError>(std::move(sound.error()));
  return connection;
}

void remove_broken(const fs::path& path, const SqliteError& reason) {
  if (may_not_be_read(reason)) {
    log.warn("Failed to open existing database file: {}. Will delete and recreate", reason.message);
  } else {
    log.warn("Connection test failed. Assuming database is corrupted, will delete and recreate");
  }
  std::error_code error;
  // The journal goes first: left behind it would be taken for the new file's.
  fs::remove(path.native() + "-journal", error);
  fs::remove(path, error);
  if (error) {
    log.error("Failed to remove {} database file: {}", may_not_be_read(reason) ? "unreadable" : "corrupted",
              error.message());
  }
}

// A file is replaced in moments. Whoever keeps openers waiting for longer locks the folder for reasons of their
// own, so the file is opened all the same; only it isn't replaced then.
Expected<Connection, SqliteError> open_or_replace(const fs::path& path, const std::stop_token& stop,
                                                  Check check) {
  Patience patience(use_of(path), stop);
  {
    const FolderLock lock(path.parent_path(), FolderLock::Shared, patience);
    auto connection = open_and_check(path, stop, check);
    if (connection || !is_broken_for_good(path, connection.error())) return connection;
  }
  const FolderLock lock(path.parent_path(), FolderLock::Exclusive, patience);
  auto connection = open_and_check(path, stop, check);  // somebody may have replaced it just now
  if (connection || !is_broken_for_good(path, connection.error()) || lock.is_held_by_another())
    return connection;
  remove_broken(path, connection.error());
  return open_and_check(path, stop, check);
}

}  // namespace

Expected<Connection, StorageError> open_database(const fs::path& path, const std::stop_token& stop,
                                                 Check check) {
  auto connection = open_or_replace(path, stop, check);
  if (connection) return std::move(*connection);
  const std::string failure = fmt::format("{}: {}", path.native(), connection.error().message);
  log.error("Failed to create new database at {}", failure);
  return Unexpected<StorageError>(
      {StorageError::Kind::InitializationError, "Failed to create database at " + failure});
}

}  // namespace talvo_sdk::storage
