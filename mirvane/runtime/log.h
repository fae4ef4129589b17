// The library's own log: standard error, and a daily file once the host has called SetLogsDir().
//
//   LogInfo("loading model from {}", path);
//
// Lines below level info are dropped. Logging never throws, and works while the process ends.
#pragma once

#include <fmt/format.h>

namespace talvo::nn {

// Switches from the logger of the first moments, which has no name and writes to standard output, to the
// logger "inference". Every model object calls it when it is made.
void init_logger();

enum class LogLevel { kTrace, kDebug, kInfo, kWarning, kError, kCritical };
void WriteLog(LogLevel level, fmt::string_view format, fmt::format_args arguments) noexcept;

template <LogLevel level>
struct LogAt {
  template <typename... Args>
  void operator()(fmt::format_string<Args...> format, const Args&... arguments) const noexcept {
    WriteLog(level, format, fmt::make_format_args(arguments...));
  }
};

inline constexpr LogAt<LogLevel::kTrace> LogTrace;
inline constexpr LogAt<LogLevel::kDebug> LogDebug;
inline constexpr LogAt<LogLevel::kInfo> LogInfo;
inline constexpr LogAt<LogLevel::kWarning> LogWarning;
inline constexpr LogAt<LogLevel::kError> LogError;
inline constexpr LogAt<LogLevel::kCritical> LogCritical;

}  // namespace talvo::nn
