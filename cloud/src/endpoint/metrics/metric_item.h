// A stopwatch: adds up the seconds during which something is on. Times are seconds since 1970.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "endpoint/metrics/saturating.h"

namespace talvo_sdk::endpoint {

class MetricItem {
 public:
  std::uint64_t value_at(std::uint64_t now) const {
    return saturating_add(total_, start_ ? saturating_sub(now, *start_) : 0);
  }

  // The value for a report. A start that lies ahead is from before the clock was set back; the span goes on from here.
  std::uint64_t read(std::uint64_t now) {
    if (start_) start_ = std::min(*start_, now);
    return value_at(now);
  }

  // False when it was on, or off, already; nothing changes then.
  bool update(bool on, std::uint64_t timestamp) {
    if (on == start_.has_value()) return false;
    total_ = value_at(timestamp);
    start_ = on ? std::optional(timestamp) : std::nullopt;
    return true;
  }

  void add(std::uint64_t seconds) { total_ = saturating_add(total_, seconds); }

  // Takes off what was read at that time. What has come since stays.
  void take_off(std::uint64_t seconds, std::uint64_t read_at) {
    total_ = saturating_sub(value_at(read_at), seconds);
    if (start_) start_ = std::max(*start_, read_at);
  }

  // If it is on, it has been since that second.
  void move_start(std::uint64_t second) {
    if (start_) start_ = second;
  }

  // Counts anew from that second.
  void begin_window(std::uint64_t second) {
    total_ = 0;
    move_start(second);
  }

 private:
  std::uint64_t total_ = 0;             // without the span that is running
  std::optional<std::uint64_t> start_;  // of that span; none while it is off
};

}  // namespace talvo_sdk::endpoint
