// The rules, on texts as the HTTP client makes them, and the limits of a row's times.
#include "telemetry/resiliency/retry_rules.h"

#include <gtest/gtest.h>

#include <limits>

#include "telemetry/resiliency/stored_event.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace std::chrono_literals;

TEST(RetryRules, TellWhatMayPass) {
  // No phrase names 408; it passes through the "timeout" in its reason. 507 matches "status 5",
  // and the 400 matches only by its body, once that is in lower case.
  for (const char* text :
       {"Request failed with status 401 X: ", "Request failed with status 507 X: ",
        "Request failed with status 408 Request Timeout: ", "Request failed with status 425 Too Early: ",
        "Request failed with status 400 Bad Request: no CONNECTION to the database",
        "Request failed: error sending request for url (https://a/): x"}) {
    EXPECT_TRUE(should_retry_http_error(text)) << text;
  }
  for (const char* text : {"", "Request failed with status 403 Forbidden: "}) {
    EXPECT_FALSE(should_retry_http_error(text)) << text;
  }
}

TEST(RetryRules, FindTheDelayOfARateLimit) {
  // The lower-case marker is sought first, so 2 wins over 1. 18446744073709551615 is the most that
  // 64 bits hold; one more overflows and gives the usual 60, as does a word like "5s" that isn't
  // wholly a number.
  const std::pair<std::string, std::uint64_t> bodies[] = {
      {"", 60},
      {"retry-after: 120", 120},
      {"Retry-After:   +30 seconds, please", 30},
      {"retry-after:\u00a07\u3000s", 7},
      {"Retry-After: 1 retry-after: 2", 2},
      {"retry-after: 18446744073709551615\n", std::numeric_limits<std::uint64_t>::max()},
      {"retry-after: 18446744073709551616", 60},
      {"retry-after: -5", 60},
      {"retry-after: 5s more", 60},
      {"retry-after:", 60},
      {"Retry-After: Wed, 21 Oct 2015 07:28:00 GMT", 60},
      {"RETRY-AFTER: 5", 60},
  };
  for (const auto& [body, delay] : bodies) {
    EXPECT_EQ(extract_rate_limit_delay("Request failed with status 429 Too Many Requests: " + body), delay)
        << body;
  }
  // A delay in the body counts only with a 429.
  EXPECT_EQ(extract_rate_limit_delay("Request failed with status 503 X: retry-after: 5"), std::nullopt);
}

TEST(StoredEvent, IsDueAndTooOldToTheNanosecond) {
  auto row = StoredTelemetryEvent::with_tags({}, "c", {}, {1000, 5});
  // 48 hours are 172,800 seconds, so the limit is 173,800 s and 5 ns. A row exactly that old is
  // kept; one nanosecond later it has expired.
  EXPECT_FALSE(row.is_expired(48h, {173'800, 5}));
  EXPECT_TRUE(row.is_expired(48h, {173'800, 6}));
  EXPECT_FALSE(row.is_expired(std::chrono::seconds::max(), {173'800, 6}));

  // The wait is cut to 48 hours and ends at the same moment, but here the exact nanosecond is
  // already enough.
  row.mark_rate_limited(std::numeric_limits<std::uint64_t>::max(), {1000, 5});
  EXPECT_FALSE(row.is_ready_for_retry({173'800, 4}));
  EXPECT_TRUE(row.is_ready_for_retry({173'800, 5}));
}

}  // namespace
}  // namespace talvo_sdk::telemetry
