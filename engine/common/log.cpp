// Forms the lines, and hands them to a sink that can be exchanged while others write.
#include "common/log.h"

#include <spdlog/logger.h>
#include <spdlog/sinks/stdout_sinks.h>

#include <exception>
#include <memory>
#include <mutex>
#include <utility>

namespace talvo {
namespace {

// Never destroyed: threads may log while the process ends.
struct Target {
  std::mutex mutex;  // guards the sink, and is held while it takes a line
  LogSink sink;
  spdlog::logger standard_error{"engine", std::make_shared<spdlog::sinks::stderr_sink_mt>()};
};

Target& TheTarget() {
  static auto& target = *new Target;
  return target;
}

}  // namespace

void Logger::write(LogLevel level, fmt::string_view format, fmt::format_args args) noexcept try {
  fmt::memory_buffer line;
  fmt::vformat_to(std::back_inserter(line), format, args);
  const std::string_view text(line.data(), line.size());
  Target& target = TheTarget();
  const std::lock_guard lock(target.mutex);
  if (target.sink) {
    target.sink(level, text);
  } else if (level >= LogLevel::Warn) {
    target.standard_error.log(level == LogLevel::Warn ? spdlog::level::warn : spdlog::level::err, text);
  }
} catch (const std::exception&) {  // no memory
}

void SetLogSink(LogSink sink) {
  Target& target = TheTarget();
  const std::lock_guard lock(target.mutex);
  target.sink = std::move(sink);
}

}  // namespace talvo
