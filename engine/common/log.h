// The engine's log. Each line begins with the class and method that it comes from:
//
//   Log().warn("ModelDiscovery::FetchModels: No valid models found in directory: {}", directory);
//
// Lines say what happened, never what was said on a call or a secret.
#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <functional>
#include <string_view>

namespace talvo {

enum class LogLevel : std::uint8_t { Trace, Debug, Info, Warn, Error };

// Hands arguments on as data, so that a file that logs compiles no code for it. Any thread may use it, until the
// very end of the process; a line that finds no memory is lost. It passes on the lines of every level: the sink
// decides. So even a debug line is formatted and takes a lock, and has no place on the audio path.
class Logger {
 public:
  template <typename... Args>
  void log(LogLevel level, fmt::format_string<Args...> format, Args&&... args) const noexcept {
    write(level, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void trace(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    write(LogLevel::Trace, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void debug(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    write(LogLevel::Debug, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void info(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    write(LogLevel::Info, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void warn(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    write(LogLevel::Warn, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void error(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    write(LogLevel::Error, format, fmt::make_format_args(args...));
  }

 private:
  static void write(LogLevel level, fmt::string_view format, fmt::format_args args) noexcept;
};

constexpr Logger Log() {
  return {};
}

// Called with one line after the other, by whichever thread logs.
using LogSink = std::function<void(LogLevel level, std::string_view line)>;

// Takes the lines from now on. Without a sink they go to standard error if they are warnings or worse:
// standard output is the host's.
void SetLogSink(LogSink sink);

}  // namespace talvo
