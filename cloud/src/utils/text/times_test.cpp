// Times: reading, comparing and writing, far dates, and names of zones that come from outside.
#include "utils/text/times.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <limits>

namespace talvo_sdk::times {
namespace {

using namespace std::chrono_literals;

TEST(Times, ReadsInstants) {
  // An offset is subtracted: 02:30 at -05:30 is 08:00 in UTC. A fraction counts forward even
  // before 1970, so a quarter second after second -1 is {-1, 250'000'000}. The leap second lands
  // on the first second of 2017.
  const std::pair<const char*, Instant> cases[] = {
      {"1970-01-01T00:00:00Z", {0, 0}},
      {"2025-03-04T10:00:00+02:00", {1741075200, 0}},
      {"2025-03-04t08:00:00z", {1741075200, 0}},
      {"2025-03-04T02:30:00.5-05:30", {1741075200, 500'000'000}},
      {"2025-03-04T08:00:00.1234567899Z", {1741075200, 123'456'789}},
      {"1969-12-31T23:59:59.25Z", {-1, 250'000'000}},
      {"2016-12-31T23:59:60Z", {1483228800, 0}},
      {"2024-02-29T00:00:00Z", {1709164800, 0}},
      {"9999-12-31T23:59:59Z", {253402300799, 0}},
  };
  for (const auto& [text, instant] : cases) EXPECT_EQ(parse(text), instant) << text;
  EXPECT_LT(parse("2025-03-04T08:00:00.999Z").value(), parse("2025-03-04T08:00:01Z").value());
}

TEST(Times, RefusesEverythingElse) {
  // Each field has a fixed width and takes digits only, so a sign or a missing zero fails.
  // February 29 passes the range check for days and is refused because 2025 is no leap year.
  for (const char* text :
       {"", "2025-03-04", "2025-03-04T08:00:00", "08:00:00Z", "2025-03-04T08:00Z", "2025-02-29T08:00:00Z",
        "2025-13-04T08:00:00Z", "2025-03-04T24:00:00Z", "2025-03-04T08:60:00Z", "2025-03-04T08:00:61Z",
        "2025-03-04T08:00:00.Z", "2025-03-04T08:00:00.xZ", "2025-03-04T08:00:00+0200",
        "2025-03-04T08:00:00+24:00", "2025-03-04T08:00:00Z ", " 2025-03-04T08:00:00Z", "+025-03-04T08:00:00Z",
        "2025-3-04T08:00:00Z"}) {
    EXPECT_FALSE(parse(text)) << text;
  }
}

TEST(Times, WritesTheFormsThatServicesExpect) {
  const Instant exact{1741075200, 0};
  // 89,999,000 ns need six digits. With milliseconds they show whether the rest is cut, to .089,
  // or rounded, to .090.
  const Instant fine{1741075200, 89'999'000};
  EXPECT_EQ(to_text(exact), "2025-03-04T08:00:00Z");
  EXPECT_EQ(to_text({exact.seconds, 120'000'000}), "2025-03-04T08:00:00.120Z");
  EXPECT_EQ(to_text(fine), "2025-03-04T08:00:00.089999Z");
  EXPECT_EQ(to_text({exact.seconds, 1}), "2025-03-04T08:00:00.000000001Z");
  EXPECT_EQ(to_text(exact, {.fraction = Fraction::Milliseconds}), "2025-03-04T08:00:00.000Z");
  EXPECT_EQ(to_text(fine, {.fraction = Fraction::Milliseconds}), "2025-03-04T08:00:00.089Z");
  EXPECT_EQ(to_text(fine, {.fraction = Fraction::None}), "2025-03-04T08:00:00Z");
  EXPECT_EQ(to_text(exact, {.numeric_zero = true}), "2025-03-04T08:00:00+00:00");
  EXPECT_EQ(to_text(exact, {.offset = 5h + 30min}), "2025-03-04T13:30:00+05:30");
  EXPECT_EQ(to_text(exact, {.offset = -(9h + 30min)}), "2025-03-03T22:30:00-09:30");
  // Rounding down to whole seconds gives second -1 and a rest of 999 ms, never a negative rest.
  EXPECT_EQ(to_text(Instant::from(std::chrono::system_clock::time_point(-1ms))), "1969-12-31T23:59:59.999Z");
}

TEST(Times, KeepsFarInstantsWithinFourDigitYears) {
  constexpr auto kMost = std::numeric_limits<std::int64_t>::max();
  // The instant is brought into range before the offset is added, so the sum can't overflow.
  EXPECT_EQ(to_text({kMost, 0}), "9999-12-31T23:59:59Z");
  // In local time this would be 01:59:59 in the year 10000. The upper limit therefore moves with
  // the offset.
  EXPECT_EQ(to_text({253402300799, 0}, {.offset = 2h}), "9999-12-31T23:59:59+02:00");
  EXPECT_EQ(to_text({-kMost, 0}, {.offset = -1h}), "0000-01-01T00:00:00-01:00");
}

TEST(Times, KnowsTheOffsetOfAZoneAtAnInstant) {
  const Instant winter = parse("2025-01-15T12:00:00Z").value();
  const Instant summer = parse("2025-07-15T12:00:00Z").value();
  EXPECT_EQ(utc_offset("UTC", summer), 0min);
  EXPECT_EQ(utc_offset("Asia/Kolkata", summer), 330min);
  EXPECT_EQ(utc_offset("America/New_York", winter), -300min);
  EXPECT_EQ(utc_offset("America/New_York", summer), -240min);
  // Berlin's local mean time was 53 minutes and 28 seconds ahead, which is rounded to whole
  // minutes.
  EXPECT_EQ(utc_offset("Europe/Berlin", parse("1850-01-01T00:00:00Z").value()), 53min);
}

TEST(Times, KnowsAZoneThatCouldNotBeReadBefore) {
  rlimit usual{};
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  // Only the soft limit drops to 0. The hard one stays, so that the process may raise the soft one
  // again.
  const rlimit no_file{0, usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &no_file), 0);
  // The zone must be one that no earlier test has looked up in this process, or the answer would
  // come from the remembered copies without opening a file.
  EXPECT_FALSE(utc_offset("Asia/Tokyo", {}));
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_EQ(utc_offset("Asia/Tokyo", {}), 9h);
}

// The handler runs as late as the destructor of a host's global SDK.
TEST(Times, LooksUpZonesWhileTheProcessExits) {
  // This style runs the test binary anew for the child, so no earlier test has used the zone
  // library there and the order of the exit handlers is the intended one.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto program = [] {
    // Exit handlers run in reverse order. Registered before the first lookup, this one runs after
    // the library has destroyed its zones, so Tokyo must come from the copy.
    std::atexit([] { _exit(utc_offset("Asia/Tokyo", {}) && !utc_offset("Nowhere", {}) ? 0 : 1); });
    // The lookups here come first and fill the copy. The status 3 or 2 would survive only if the
    // handler didn't run, as its _exit replaces it with 0 or 1.
    std::exit(utc_offset("Asia/Tokyo", {}) && !utc_offset("Nowhere", {}) ? 3 : 2);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST(Times, TakesOnlyNamesOfTheSystemsZones) {
  // Some of these are real files or folders beside the zones, or paths that lead to one. An exact
  // name is needed, so case and a trailing blank count too.
  for (const char* name :
       {"", "localtime", "../x", "../../../etc/localtime", "/usr/share/zoneinfo/UTC", "europe/berlin",
        "Europe/Berlin ", "Europe", "right/UTC", "tzdata.zi", "leapseconds", "leap-seconds.list"}) {
    EXPECT_EQ(utc_offset(name, {}), Unexpected<std::string>("failed to parse timezone")) << name;
  }
}

}  // namespace
}  // namespace talvo_sdk::times
