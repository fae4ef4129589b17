// Texts of moments, and that asking for the locale's format leaves the host's locale alone.
#include "common/time.h"

#include <gtest/gtest.h>
#include <locale.h>

#include <cstdlib>

namespace talvo {
namespace {

using namespace std::chrono_literals;

TEST(Time, IsWrittenInUtc) {
  EXPECT_EQ(Time::FormatUtc(Time::from_seconds(1'700'000'000) + 123'456'789ns), "2023-11-14T22:13:20.123Z");
  EXPECT_EQ(Time::FormatUtc(Time::from_seconds(1'700'000'000) + 5ms), "2023-11-14T22:13:20.005Z");
  EXPECT_EQ(Time::iso8601("2024-01-02 03:04:05", "%Y-%m-%d %H:%M:%S"), "2024-01-02T03:04:05Z");
  EXPECT_EQ(Time::iso8601("yesterday", "%Y"), "yesterday");
}

TEST(Time, IsReadAndCompared) {
  EXPECT_LT(Time("2024-01-02T03:04:05"), Time("2024-01-02T03:04:06"));
  EXPECT_EQ(Time("2024-01-02T03:04:05"), Time("2024-01-02T03:04:05"));
  EXPECT_GT(Time(), Time("not a time"));
  const std::int64_t age = Time::age_seconds(Time::now_seconds() - 10);
  EXPECT_TRUE(age == 10 || age == 11) << age;
}

TEST(Time, KnowsTheLocalesFormatWithoutSettingIt) {
  const std::string before = setlocale(LC_ALL, nullptr);
  setenv("LC_ALL", "C.UTF-8", 1);  // another than the program's, and on every machine
  EXPECT_FALSE(Time::system_time_format().empty());
  EXPECT_EQ(setlocale(LC_ALL, nullptr), before);
  setenv("LC_ALL", "no_SUCH", 1);
  EXPECT_EQ(Time::system_time_format(), "%m/%d/%y %H:%M:%S");
  unsetenv("LC_ALL");
}

}  // namespace
}  // namespace talvo
