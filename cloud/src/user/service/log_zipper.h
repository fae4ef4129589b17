// The archive that goes with a feedback: the newest log files and a description of the machine.
//
//   const PrivateDirectory directory;
//   const auto archive = prepare_feedback_zip(system_info, logs_dir, directory.path(), now, stop);
//   if (archive) send(*archive);
#pragma once

#include <filesystem>
#include <stop_token>
#include <string>

#include "types/user_error.h"
#include "utils/expected.h"
#include "utils/system_info/system_info.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::user::log_zipper {

// A new directory for this user's eyes only. It goes with this object, and all that is in it.
class PrivateDirectory {
 public:
  PrivateDirectory();
  ~PrivateDirectory();
  PrivateDirectory(const PrivateDirectory&) = delete;

  // Empty when the system has refused.
  const std::filesystem::path& path() const { return path_; }

 private:
  std::filesystem::path path_;
};

// Writes everything into `output_dir` and returns the archive's path. It has at most five megabytes: what is
// larger is made again with fewer files, and at last with the end of the newest log.
Expected<std::filesystem::path, UserError> prepare_feedback_zip(const system_info::SystemInfo& system_info,
                                                                const std::filesystem::path& logs_dir,
                                                                const std::filesystem::path& output_dir,
                                                                tasks::Clock::WallTime now,
                                                                const std::stop_token& stop);

}  // namespace talvo_sdk::user::log_zipper
