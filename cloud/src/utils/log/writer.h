// Forms the lines of the log on the threads that log, and writes them to the file on a thread of its own.
#pragma once

#include <fmt/format.h>

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <string>
#include <string_view>

#include "utils/log/log.h"
#include "utils/log/log_file.h"
#include "utils/tasks/clock.h"
#include "utils/tasks/runtime.h"

namespace talvo_sdk::logging {

class Writer {
 public:
  // The file is open, and it outlives the writer like the clock.
  Writer(LogFile& file, tasks::Clock& clock) : file_(file), clock_(clock) {}
  ~Writer();  // writes all that is queued

  // False when the system has no thread for it.
  bool start();

  // Adds a line "[time] [thread] [level] tag: message". Never waits for the disk: when too many lines are
  // queued, this one is lost.
  void add(Level level, std::string_view tag, fmt::string_view format, fmt::format_args args);

  // Takes no further lines and waits until all are written and the thread has ended. False when that takes
  // too long, because the disk hangs: the writer must then live on.
  bool finish(std::chrono::milliseconds at_most);

 private:
  void queue(std::string_view line);
  void run();
  bool take(std::string& lines);
  void close();

  LogFile& file_;
  tasks::Clock& clock_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::string queued_;  // all lines that wait, in one piece
  std::size_t count_ = 0;
  bool closed_ = false;
  bool running_ = false;
  tasks::Runtime thread_{{.thread_name = "TalvoSdkLog"}};
};

}  // namespace talvo_sdk::logging
