// Which calls count as too slow, and how they are logged.
#include "metering/perf_monitor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/engine_log.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

TEST(PerfMonitor, CountsCallsAboveTheThreshold) {
  PerfMonitor monitor("Microphone");
  monitor.TakeSnapshot(160);
  monitor.TakeSnapshot(161);
  monitor.Configure(-1);
  { const PerfMonitor::Snapshot snapshot(monitor); }
  EXPECT_EQ(monitor.GetDropCountAndReset(), 2);
  EXPECT_EQ(monitor.GetDropCountAndReset(), 0);
}

TEST(PerfMonitor, LogsSlowCallsTogether) {
  const support::EngineLog log;
  PerfMonitor monitor("Speaker");
  const auto start = PerfMonitor::Clock::now();
  monitor.TakeSnapshot(200, start);
  monitor.TakeSnapshot(300, start + 1ms);
  EXPECT_THAT(log.Text(), Not(HasSubstr("drop")));
  monitor.TakeSnapshot(400, start + 1001ms);
  monitor.TakeSnapshot(500, start + 2001ms);
  monitor.TakeSnapshot(600, start + 2002ms);
  EXPECT_THAT(log.Text(), HasSubstr("info: PerfMonitor frame drop detected Speaker totalDropCount:3 "
                                    "threshold:160ms procTimes:[200 300 400]ms process:"));
  EXPECT_THAT(log.Text(),
              ContainsRegex("totalDropCount:5 .*procTimes:.500 600.ms process:[0-9]+.[0-9]% system:"));
}

}  // namespace
}  // namespace talvo
