// With the time that the test tells it.
#include "rate_limiter/rate_limiter.h"

#include <gtest/gtest.h>

namespace talvo::platform {
namespace {

using namespace std::chrono_literals;

TEST(RateLimiter, CountsWhatItHoldsBack) {
  RateLimiter limiter(2000);
  const auto start = RateLimiter::Clock::now();
  EXPECT_EQ(limiter.Check(start), 0);
  EXPECT_EQ(limiter.Check(start + 500ms), -1);
  EXPECT_EQ(limiter.Check(start + 1999ms), -1);
  EXPECT_EQ(limiter.Check(start + 2000ms), 2);
  EXPECT_EQ(limiter.Check(start + 4000ms), 0);
}

}  // namespace
}  // namespace talvo::platform
