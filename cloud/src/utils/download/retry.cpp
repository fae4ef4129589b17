// The loop around the attempts of one download.
#include "utils/download/retry.h"

#include <algorithm>
#include <cmath>

#include "utils/log/log.h"

namespace talvo_sdk::download {
namespace {

// Calls an attempt until it succeeds, fails for good or has used up its retries, sleeping on the
// given clock in between.
const logging::Logger retry_log("talvo_sdk::download");

}  // namespace

std::chrono::seconds RetryConfig::delay_for_attempt(int attempt) const {
  using Seconds = std::chrono::duration<double>;
  // With the defaults, attempts 0, 1 and 2 give 3, 6 and 12 s. Attempt 4 would give 48 s, which
  // the maximum cuts to 30.
  const Seconds delay = initial_delay * std::pow(multiplier, attempt);
  return std::chrono::round<std::chrono::seconds>(std::min<Seconds>(delay, maximum_delay));
}

Result with_retry(const RetryConfig& config, tasks::Clock& clock, const std::stop_token& stop,
                  const std::function<Result()>& attempt) {
  for (int attempts = 1;; ++attempts) {
    Result result = attempt();
    if (result || !result.error().is_retryable()) return result;
    // With 3 retries, the fourth failure ends the loop, after three waits.
    if (attempts > config.maximum_retries) {
      return fail({.kind = DownloaderError::MaxRetriesExceeded, .attempts = attempts});
    }
    // The loop counts from 1, the delays from 0.
    const std::chrono::seconds delay = config.delay_for_attempt(attempts - 1);
    retry_log.warn("Download failed (attempt {}/{}): {}. Retrying in {}s", attempts,
                   config.maximum_retries + 1, result.error().text(), delay.count());
    if (!clock.sleep_for(delay, stop)) return fail({DownloaderError::Cancelled});
  }
}

}  // namespace talvo_sdk::download
