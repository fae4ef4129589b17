// Repeats an attempt that has failed for a passing reason, with a longer wait each time.
#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

#include "utils/download/downloader_error.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::download {

struct RetryConfig {
  // The wait after an attempt, which is counted from 0.
  std::chrono::seconds delay_for_attempt(int attempt) const;

  std::chrono::seconds initial_delay{3};
  std::chrono::seconds maximum_delay{30};
  double multiplier = 2.0;
  int maximum_retries = 3;
};

// A stop during a wait gives Cancelled.
Result with_retry(const RetryConfig& config, tasks::Clock& clock, const std::stop_token& stop,
                  const std::function<Result()>& attempt);

}  // namespace talvo_sdk::download
