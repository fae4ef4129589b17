// Percentiles don't depend on the order of the samples, so a full ring is read as it lies.
#include "metering/performance_counter.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace talvo {
namespace {

constexpr std::size_t kTicksPerMinute = std::chrono::minutes(1) / PerformanceCounter::kTickPeriod;
constexpr std::size_t kTicksPerReport = 20 * kTicksPerMinute;

int GetPercentileVal(std::span<const float> sorted, std::size_t percent) {
  if (sorted.empty()) return 0;
  const std::size_t rank = (sorted.size() * percent + 99) / 100;
  return static_cast<int>(std::lrint(sorted[rank - 1] * 100));
}

}  // namespace

bool PerformanceCounter::TimerTick() {
  const std::size_t place = sample_count_++ % system_loads_.size();
  system_loads_[place] = sampler_.GetSystemLoad();
  process_loads_[place] = sampler_.GetProcessLoad();
  return sample_count_ % kTicksPerReport == 0;
}

SystemPerformanceInfo PerformanceCounter::BuildReport(int mic_drops, int speaker_drops) const {
  const std::size_t count = std::min(sample_count_, system_loads_.size());
  SystemPerformanceInfo report{.durationMinutes = static_cast<std::int32_t>(count / kTicksPerMinute),
                               .totalFrameDrops = mic_drops,
                               .totalFrameDropsIncomingFlow = speaker_drops,
                               .processMemoryMB = CpuSampler::GetProcessMemoryUsageMB()};
  GetPercentile(std::span(system_loads_).first(count), report.systemCpuP10, report.systemCpuP50,
                report.systemCpuP90, report.systemCpuP99);
  GetPercentile(std::span(process_loads_).first(count), report.processCpuP10, report.processCpuP50,
                report.processCpuP90, report.processCpuP99);
  report.systemMemoryAvailable = report.processMemoryAvailable = report.processMemoryMB != 0;
  return report;
}

void PerformanceCounter::GetPercentile(std::span<const float> loads, int& p10, int& p50, int& p90, int& p99) {
  std::vector<float> sorted(loads.begin(), loads.end());
  std::ranges::sort(sorted);
  p10 = GetPercentileVal(sorted, 10);
  p50 = GetPercentileVal(sorted, 50);
  p90 = GetPercentileVal(sorted, 90);
  p99 = GetPercentileVal(sorted, 99);
}

}  // namespace talvo
