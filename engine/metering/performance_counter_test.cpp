// When reports are due, and which sample each percentile is.
#include "metering/performance_counter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

namespace talvo {
namespace {

using testing::ElementsAre;

std::array<int, 4> Percentiles(const std::vector<float>& loads) {
  std::array<int, 4> found{};
  PerformanceCounter::GetPercentile(loads, found[0], found[1], found[2], found[3]);
  return found;
}

TEST(PerformanceCounter, TakesPercentilesByTheNearestRank) {
  std::vector<float> hour;
  for (int i = 1799; i >= 0; --i) hour.push_back(static_cast<float>(i) / 100);
  EXPECT_THAT(Percentiles(hour), ElementsAre(179, 899, 1619, 1781));
  EXPECT_THAT(Percentiles({1.5F, 0.125F, 0.375F}), ElementsAre(12, 38, 150, 150)) << "halves go to even";
  EXPECT_THAT(Percentiles({}), ElementsAre(0, 0, 0, 0));
}

TEST(PerformanceCounter, ReportsEveryTwentyMinutesOnAnHourAtMost) {
  PerformanceCounter counter;
  std::vector<int> ticks, minutes;
  for (int tick = 1; tick <= 2400; ++tick) {
    if (!counter.TimerTick()) continue;
    ticks.push_back(tick);
    minutes.push_back(counter.BuildReport(0, 0).durationMinutes);
  }
  EXPECT_THAT(ticks, ElementsAre(600, 1200, 1800, 2400));
  EXPECT_THAT(minutes, ElementsAre(20, 40, 60, 60));

  const SystemPerformanceInfo report = counter.BuildReport(3, 4);
  EXPECT_EQ(report.totalFrameDrops, 3);
  EXPECT_EQ(report.totalFrameDropsIncomingFlow, 4);
  EXPECT_GT(report.processMemoryMB, 0);
  EXPECT_TRUE(report.processMemoryAvailable);
}

}  // namespace
}  // namespace talvo
