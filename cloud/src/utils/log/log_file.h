// The files of the log: one for each UTC day, "TalvoSdk.2025-06-15.log", of which the newest 15 are kept.
// Only the user who runs the SDK can read them, and the group that the umask admits.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "utils/expected.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::logging {

class LogFile {
 public:
  LogFile(std::filesystem::path directory, tasks::Clock& clock)
      : directory_(std::move(directory)), clock_(clock) {}
  ~LogFile();
  LogFile(const LogFile&) = delete;
  LogFile& operator=(const LogFile&) = delete;

  // Opens today's file behind what it holds, after making room for it. On failure the old file stays open.
  Expected<void, std::string> open();

  // Hands the lines to the system in one piece, so that nothing of them is lost when the process dies. The
  // first write of a new day opens its file.
  void write(std::string_view lines);

 private:
  const std::filesystem::path directory_;
  tasks::Clock& clock_;
  int file_ = -1;
  bool torn_ = false;  // the last line lacks its end
  tasks::Clock::WallTime next_day_;
};

}  // namespace talvo_sdk::logging
