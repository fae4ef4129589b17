// The engines count their drops over the whole period, and are asked only at its end.
#include "control/service/performance_reports.h"

#include "audio/direction/converter_engine.h"

namespace talvo::control {

void PerformanceReports::StartPerfCounterTimer() {
  if (perf_counter_ || !callbacks_.on_performance) return;
  perf_counter_ = std::make_unique<PerformanceCounter>();
  perf_timer_.Invoke([this] { PerfCounterTick(); }, PerformanceCounter::kTickPeriod);
}

void PerformanceReports::PerfCounterTick() {
  if (!perf_counter_ || !perf_counter_->TimerTick()) return;
  const int mic_drops = TakeDropCount(DeviceType::Microphone);
  const int speaker_drops = TakeDropCount(DeviceType::Speaker);
  if (mic_drops == 0 && speaker_drops == 0) return;
  callbacks_.on_performance(perf_counter_->BuildReport(mic_drops, speaker_drops));
}

int PerformanceReports::TakeDropCount(DeviceType side) {
  ConverterEngine* const engine = directions_.Engine(side);
  return engine ? static_cast<int>(engine->GetDropCountAndReset()) : 0;
}

}  // namespace talvo::control
