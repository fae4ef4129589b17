// Time stamps and the times of groups.
#include "utils/time_utils/time_utils.h"

#include <gtest/gtest.h>

#include "support/manual_clock.h"

namespace talvo_sdk::time_utils {
namespace {

TEST(TimeUtils, TellsTheClocksTime) {
  support::ManualClock clock;
  // The 987 ms are cut off in whole seconds, not rounded up, but appear in the text.
  clock.set_wall(tasks::Clock::WallTime(std::chrono::milliseconds(1'700'000'000'987)));
  EXPECT_EQ(current_timestamp(clock), 1'700'000'000);
  EXPECT_EQ(current_utc_iso8601_millis(clock), "2023-11-14T22:13:20.987Z");
  // A clock set before 1970 must give 0 and not a wrapped number.
  clock.set_wall(tasks::Clock::WallTime(std::chrono::seconds(-5)));
  EXPECT_EQ(current_timestamp(clock), 0);
}

TEST(TimeUtils, ReadsSeconds) {
  // The same second as in the test above, written with an offset of one hour; its fraction is
  // dropped.
  EXPECT_EQ(iso8601_to_epoch_secs("2023-11-14T23:13:20.999+01:00"), 1'700'000'000);
  EXPECT_EQ(iso8601_to_epoch_secs("1969-12-31T23:59:59Z"), 0);
  EXPECT_EQ(iso8601_to_epoch_secs("yesterday"), 0);
}

TEST(TimeUtils, ConvertsToTheGroupsZone) {
  // The second case is 10:00 in UTC and so 11:00 in London's summer, with .1239 cut to .123. An
  // offset of zero is written as "Z". Zone names must match in case.
  const struct {
    std::string_view time, zone, expected;
  } cases[] = {
      {"2024-01-01T12:00:00Z", "Asia/Kolkata", "2024-01-01T17:30:00.000+05:30"},
      {"2024-07-01T12:00:00.1239+02:00", "Europe/London", "2024-07-01T11:00:00.123+01:00"},
      {"2024-01-01T12:00:00Z", "Europe/London", "2024-01-01T12:00:00.000Z"},
      {"2024-01-01T12:00:00Z", "asia/kolkata", "Invalid timezone 'asia/kolkata': failed to parse timezone"},
      {"", "nowhere", "Invalid UTC time '': not an RFC 3339 date and time"},
  };
  for (const auto& [time, zone, expected] : cases) {
    const auto converted = utc_rfc3339_to_group_tz(time, zone);
    // Results and error messages share one column, so a conversion that wrongly succeeds or fails
    // shows up as a different text.
    EXPECT_EQ(converted ? *converted : converted.error(), expected);
  }
}

}  // namespace
}  // namespace talvo_sdk::time_utils
