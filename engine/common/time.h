// Moments in seconds, and their texts.
//
//   Time::utc_now();                                              // "2024-05-01T12:00:00.042Z"
//   Time::iso8601("2024-05-01 12:00:00", "%Y-%m-%d %H:%M:%S");    // "2024-05-01T12:00:00Z"
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <ctime>
#include <string>

namespace talvo {

enum class TimeType { Utc = 0, Local = 1 };

class Time {
 public:
  using SystemTime = std::chrono::system_clock::time_point;

  // Now.
  Time() : Time(TimeType::Local) {}
  // Utc: the moment at which the machine's own clocks will show what clocks in UTC show now.
  explicit Time(TimeType type);
  // From "2024-05-01T12:00:00" in the machine's own time. What can't be read counts as 0.
  explicit Time(const std::string& text);

  auto operator<=>(const Time&) const = default;

  // Texts in UTC, with milliseconds.
  static std::string FormatUtc(SystemTime time);
  static std::string utc_now();
  // Rewrites a text that strptime() could read by the format; any other text comes back as it was.
  static std::string iso8601(const std::string& text, const std::string& format);
  // How people at this machine write a date and a time, as a format for strftime().
  static std::string system_time_format();

  // Whole seconds since 1970.
  static std::int64_t now_seconds();
  static SystemTime from_seconds(std::int64_t seconds);
  static std::int64_t age_seconds(std::int64_t since);

 private:
  std::time_t seconds_;
};

}  // namespace talvo
