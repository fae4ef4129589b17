// Start and end of the log.
#include "utils/log/log.h"

#include <cstdlib>
#include <memory>
#include <mutex>

#include "directory/directory.h"
#include "utils/log/filter.h"
#include "utils/log/log_file.h"
#include "utils/log/writer.h"

namespace talvo_sdk::logging {
namespace {

constexpr std::chrono::seconds kLongestEnd{1};

struct Log {
  Log(const std::filesystem::path& directory, tasks::Clock& clock, std::string_view directives)
      : filter(directives), file(directory, clock), writer(file, clock) {}

  const Filter filter;
  LogFile file;
  Writer writer;
};

// Never destroyed: the host's threads may log while the process ends.
std::mutex starting;
Log* started = nullptr;               // by the first successful start, for good
std::atomic<Log*> running = nullptr;  // the same, until the log ends

std::string filter_directives() {
  const char* directives = std::getenv("TALVO_LOG");
  return directives && *directives ? directives : "info";
}

}  // namespace

bool Logger::decide(Level level) const noexcept {
  const Log* log = running.load(std::memory_order_acquire);
  if (!log) return false;
  const Level least = log->filter.least(target_);
  least_.store(least, std::memory_order_relaxed);
  return level >= least;
}

void Logger::write(Level level, fmt::string_view format, fmt::format_args args) const noexcept try {
  if (Log* log = running.load(std::memory_order_acquire)) log->writer.add(level, tag_, format, args);
} catch (...) {
  // Whoever logs has something better to do than to care for the log.
}

Expected<void, std::string> init_logging(const std::filesystem::path& directory, tasks::Clock& clock) {
  if (const std::error_code error = talvo::platform::MakeDirectories(directory)) {
    return Unexpected<std::string>(error.message());
  }

  const std::lock_guard lock(starting);
  if (started) return {};
  auto log = std::make_unique<Log>(directory, clock, filter_directives());
  if (auto opened = log->file.open(); !opened) return opened;
  if (!log->writer.start()) return Unexpected<std::string>("no thread for the log");
  started = log.release();
  running = started;
  return {};
}

void shutdown_logging() {
  const std::lock_guard lock(starting);
  if (Log* log = running.exchange(nullptr)) log->writer.finish(kLongestEnd);
}

}  // namespace talvo_sdk::logging
