// A lock that belongs to the open file, and so works between threads as between processes.
#include "telemetry/resiliency/pass_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "directory/directory.h"

namespace talvo_sdk::telemetry {

PassLock::PassLock(const std::filesystem::path& file)
    : file_(open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, talvo::platform::kPrivateFileMode)),
      held_by_another_(file_ >= 0 && flock(file_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {}

PassLock::~PassLock() {
  if (file_ < 0) return;
  flock(file_, LOCK_UN);  // a forked process may hold the descriptor too
  close(file_);
}

}  // namespace talvo_sdk::telemetry
