// Keeps a line that could come a hundred times a second out of the log most of the time:
//
//   static RateLimiter limiter(2000);
//   if (const int skipped = limiter.Check(); skipped >= 0)
//     Log().warn("... ({} similar lines skipped)", skipped);
//
// One thread uses a limiter at a time.
#pragma once

#include <chrono>
#include <cstdint>
#include <utility>

namespace talvo::platform {

class RateLimiter {
 public:
  using Clock = std::chrono::steady_clock;

  explicit RateLimiter(std::int64_t interval_ms)
      : interval_(interval_ms), last_pass_(Clock::now() - interval_) {}

  // -1 within the interval since the last call that passed; otherwise how many were held back since then.
  int Check(Clock::time_point now = Clock::now()) {
    if (now - last_pass_ < interval_) {
      ++suppressed_;
      return -1;
    }
    last_pass_ = now;
    return std::exchange(suppressed_, 0);
  }

 private:
  std::chrono::milliseconds interval_;
  Clock::time_point last_pass_;
  std::int32_t suppressed_ = 0;
};

}  // namespace talvo::platform
