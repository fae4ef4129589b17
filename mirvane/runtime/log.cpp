// The loggers are ours alone: they are never registered with the logging library, and never destroyed, so
// that a thread of the host may still log while the process ends.
#include "runtime/log.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <ctime>
#include <filesystem>
#include <functional>
#include <iterator>
#include <memory>
#include <mutex>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <fnmatch.h>
#include <spdlog/logger.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/ansicolor_sink.h>
#include <spdlog/sinks/daily_file_sink.h>
#include <spdlog/sinks/dist_sink.h>
#include <unistd.h>

#include "directory/directory.h"
#include "mirvane/mirvane.h"

namespace talvo::nn {
namespace {

constexpr char kFileName[] = "talvo_engine.log";  // each day's has the date before the dot
constexpr char kDailyFileNames[] = "talvo_engine_[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9].log";
constexpr char kFilePattern[] = "[%Y-%m-%dT %T.%eZ] [%n] [%l] %v";
constexpr std::size_t kLogFilesKept = 5;

// A logger's own list of sinks can't grow while others log, so it has one that passes the lines on.
struct InferenceLog {
  std::shared_ptr<spdlog::sinks::dist_sink_mt> sinks = std::make_shared<spdlog::sinks::dist_sink_mt>();
  spdlog::logger logger{"inference", sinks};

  InferenceLog() {
    sinks->add_sink(std::make_shared<spdlog::sinks::ansicolor_stderr_sink_mt>());
    logger.flush_on(spdlog::level::info);
  }
};

InferenceLog& Inference() {
  static auto* const log = new InferenceLog;
  return *log;
}

spdlog::logger& FirstLogger() {
  static auto* const logger =
      new spdlog::logger("", std::make_shared<spdlog::sinks::ansicolor_stdout_sink_mt>());
  return *logger;
}

std::atomic<spdlog::logger*> active_logger = nullptr;

spdlog::logger& ActiveLogger() {
  spdlog::logger* const logger = active_logger;
  return logger ? *logger : FirstLogger();
}

spdlog::level::level_enum ToSpdlog(LogLevel level) {
  switch (level) {
    case LogLevel::kTrace:
      return spdlog::level::trace;
    case LogLevel::kDebug:
      return spdlog::level::debug;
    case LogLevel::kInfo:
      return spdlog::level::info;
    case LogLevel::kWarning:
      return spdlog::level::warn;
    case LogLevel::kError:
      return spdlog::level::err;
    case LogLevel::kCritical:
      return spdlog::level::critical;
  }
  return spdlog::level::critical;
}

// The logging library would make each day's file readable by all. If somebody has put a pipe there, it would
// also wait for a reader.
void CreatePrivateFile(const std::string& path) {
  const int file =
      open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | O_NONBLOCK, platform::kPrivateFileMode);
  if (file < 0) throw std::system_error(errno, std::generic_category(), path);
  close(file);
}

// The logging library itself looks for old files only back to the first day without one. Their names sort by
// date. Tomorrow's may be in use by a process in another time zone; later ones come from a clock that was
// wrong, and go first.
void DeleteOldFiles(const std::filesystem::path& path) {
  constexpr std::time_t kDay = 24 * 60 * 60;
  const std::filesystem::path tomorrows = spdlog::sinks::daily_filename_calculator::calc_filename(
      path, spdlog::details::os::localtime(std::time(nullptr) + kDay));
  std::error_code ignored;
  std::vector<std::filesystem::path> files = platform::FilesIn(path.parent_path(), ignored);
  std::erase_if(files, [&](const std::filesystem::path& file) {
    return fnmatch(kDailyFileNames, file.filename().c_str(), 0) != 0 ||
           std::filesystem::is_symlink(file, ignored);
  });
  std::ranges::sort(files, std::greater(),
                    [&](const auto& file) { return std::pair(file <= tomorrows, file); });
  for (std::size_t i = kLogFilesKept; i < files.size(); ++i) unlink(files[i].c_str());
}

void add_file_sink(const std::string& directory) {
  std::error_code error;
  std::filesystem::create_directories(directory, error);
  if (error) {
    LogError("Failed to create log directory '{}': {}", directory, error.message());
    return;
  }
  try {
    const std::filesystem::path path = std::filesystem::path(directory) / kFileName;
    spdlog::file_event_handlers handlers;
    handlers.before_open = CreatePrivateFile;
    handlers.after_open = [path](const std::string&, std::FILE*) { DeleteOldFiles(path); };
    const auto file =
        std::make_shared<spdlog::sinks::daily_file_sink_mt>(path.string(), 0, 0, false, 0, handlers);
    file->set_formatter(
        std::make_unique<spdlog::pattern_formatter>(kFilePattern, spdlog::pattern_time_type::utc, "\n"));
    file->set_level(spdlog::level::debug);
    Inference().sinks->add_sink(file);
  } catch (const std::exception& failure) {
    LogError("Failed to create log file sink: {}", failure.what());
  }
}

}  // namespace

void init_logger() {
  active_logger = &Inference().logger;
}

void WriteLog(LogLevel level, fmt::string_view format, fmt::format_args arguments) noexcept {
  try {
    spdlog::logger& logger = ActiveLogger();
    if (!logger.should_log(ToSpdlog(level))) return;
    fmt::memory_buffer line;
    fmt::vformat_to(std::back_inserter(line), format, arguments);
    logger.log(ToSpdlog(level), spdlog::string_view_t(line.data(), line.size()));
  } catch (...) {
    // Nobody is left to tell.
  }
}

void SetLogsDir(const std::string& directory) {
  static std::once_flag once;
  init_logger();
  std::call_once(once, add_file_sink, directory);
}

const char* Mirvane_GetLoggerName() {
  static const std::string name = ActiveLogger().name();
  return name.c_str();
}

}  // namespace talvo::nn
