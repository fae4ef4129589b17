// The log of the whole SDK. A file that logs declares a Logger of its own, and that's all:
//
//   namespace talvo_sdk::storage {
//   namespace {
//   const logging::Logger log("talvo_sdk::storage", "SqliteStorage");
//   }
//   ...
//   log.warn("Connection test failed after {} tries", tries);
//
// writes "[2025-06-15T08:00:00.123Z] [140187] [WARN ] SqliteStorage: Connection test failed after 3 tries".
//
// Lines may hold no secret and no word that was spoken: no token, no query of a signed link, no transcript.
//
// Logging never waits for the disk and never fails. A line that the filter drops costs two comparisons, but
// its arguments are computed before that. Where one is expensive, ask first:
//
//   if (log.passes(Level::Debug)) log.debug("Got message {}", json::debug(message));
//
// The environment variable TALVO_LOG sets what passes: a level (trace, debug, info, warn, error, off), and
// perhaps others for targets that begin with a text, as in "info,talvo_sdk::storage=debug". The longest such
// text counts. Without the variable, or when one part of it is wrong, everything from info upwards passes.
#pragma once

#include <fmt/format.h>

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "utils/expected.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::logging {

enum class Level : std::uint8_t { Trace, Debug, Info, Warn, Error, Off };  // nothing is logged at Off

class Logger {
 public:
  // The target is the namespace of the code that logs. The tag, if any, begins each line.
  constexpr explicit Logger(std::string_view target, std::string_view tag = "")
      : target_(target), tag_(tag) {}
  Logger(const Logger&) = delete;
  Logger& operator=(const Logger&) = delete;

  template <typename... Args>
  void trace(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    if (passes(Level::Trace)) write(Level::Trace, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void debug(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    if (passes(Level::Debug)) write(Level::Debug, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void info(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    if (passes(Level::Info)) write(Level::Info, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void warn(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    if (passes(Level::Warn)) write(Level::Warn, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void error(fmt::format_string<Args...> format, Args&&... args) const noexcept {
    if (passes(Level::Error)) write(Level::Error, format, fmt::make_format_args(args...));
  }

  // A text from elsewhere, as it is. Braces in it mean nothing.
  void text(Level level, std::string_view text) const noexcept {
    if (passes(level)) write(level, "{}", fmt::make_format_args(text));
  }

  bool passes(Level level) const noexcept {
    const Level least = least_.load(std::memory_order_relaxed);
    return least == kUndecided ? decide(level) : level >= least;
  }

 private:
  static constexpr Level kUndecided{255};

  bool decide(Level level) const noexcept;
  void write(Level level, fmt::string_view format, fmt::format_args args) const noexcept;

  std::string_view target_;
  std::string_view tag_;
  mutable std::atomic<Level> least_ = kUndecided;  // from the filter, once the log has started
};

// Starts the log of this process with files in that directory, which is created. Lines from before are lost.
// Once it has started, further calls only create their directory; after a failure the next call tries again.
// The error is the system's message.
Expected<void, std::string> init_logging(const std::filesystem::path& directory,
                                         tasks::Clock& clock = tasks::Clock::real());

// Writes what is queued, for at most a second, and ends the log. It never starts again in this process.
void shutdown_logging();

}  // namespace talvo_sdk::logging
