// Twenty minutes are 600 ticks, which the test gives by hand.
#include "control/service/performance_reports.h"

#include <gtest/gtest.h>

#include "support/engine_bench.h"

namespace talvo::control {
namespace {

TEST(PerformanceReports, TellOnlyOfPeriodsWithDrops) {
  std::vector<SystemPerformanceInfo> reports;
  EngineBench bench({}, [&](EngineCallbacks& callbacks) {
    callbacks.on_performance = [&](const SystemPerformanceInfo& report) { reports.push_back(report); };
  });
  const auto tick = [&](int times) {
    while (times-- > 0) bench->performance_reports().PerfCounterTick();
  };
  tick(600);

  // A pass-through whose sound nobody takes soon has no room for more.
  bench->echo_feature().EnableSpeakerPassthroughForAec(true, "speaker");
  const std::vector<float> block(4800);
  for (int i = 0; i < 20; ++i) bench[kSpeaker].engine->ProcessRawInSamples(block);
  tick(599);
  EXPECT_TRUE(reports.empty());
  tick(601);
  ASSERT_EQ(reports.size(), 1);
  EXPECT_EQ(reports[0].durationMinutes, 40);
  EXPECT_EQ(reports[0].totalFrameDrops, 0);
  EXPECT_GT(reports[0].totalFrameDropsIncomingFlow, 0);
}

}  // namespace
}  // namespace talvo::control
