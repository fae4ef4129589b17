// Samples the processors' load on the SDK thread. After every 20 minutes in which an engine has dropped
// frames, on_performance gets a report.
#pragma once

#include <memory>

#include "common/timers.h"
#include "control/models/directions.h"
#include "metering/performance_counter.h"

namespace talvo::control {

class PerformanceReports {
 public:
  PerformanceReports(Dispatcher& dispatcher, const EngineCallbacks& callbacks, Directions& directions)
      : callbacks_(callbacks), directions_(directions), perf_timer_(dispatcher) {}

  // Starts once, and only when somebody listens.
  void StartPerfCounterTimer();
  // What the timer does each time.
  void PerfCounterTick();

 private:
  int TakeDropCount(DeviceType side);

  const EngineCallbacks& callbacks_;
  Directions& directions_;
  std::unique_ptr<PerformanceCounter> perf_counter_;
  RecurringTimer perf_timer_;
};

}  // namespace talvo::control
