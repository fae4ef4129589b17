// How busy the machine and this process have been during the last hour.
//
//   PerformanceCounter counter;
//   ...  // and then once per kTickPeriod:
//   if (counter.TimerTick()) Send(counter.BuildReport(mic_drops, speaker_drops));
//
// One thread uses a counter at a time.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>

#include "common/cpu_sampler.h"

namespace talvo {

// The members are named as the services know them.
struct SystemPerformanceInfo {
  std::int32_t durationMinutes = 0;              // that the percentiles cover
  std::int32_t totalFrameDrops = 0;              // of the microphone, since the last report
  std::int32_t totalFrameDropsIncomingFlow = 0;  // of the speaker
  std::int32_t systemCpuP10 = 0;                 // in percent of the machine
  std::int32_t systemCpuP50 = 0;
  std::int32_t systemCpuP90 = 0;
  std::int32_t systemCpuP99 = 0;
  std::int32_t processCpuP10 = 0;  // in percent of one processor, so also above 100
  std::int32_t processCpuP50 = 0;
  std::int32_t processCpuP90 = 0;
  std::int32_t processCpuP99 = 0;
  std::int32_t processMemoryMB = 0;
  bool systemCpuAvailable = true;
  bool processCpuAvailable = true;
  bool systemMemoryAvailable = false;
  bool processMemoryAvailable = false;
};

class PerformanceCounter {
 public:
  static constexpr std::chrono::seconds kTickPeriod{2};

  PerformanceCounter() { sampler_.Init(); }

  // Takes a sample of both loads. True every 20 minutes, when a report is due.
  bool TimerTick();
  SystemPerformanceInfo BuildReport(int mic_drops, int speaker_drops) const;

  // The 10th, 50th, 90th and 99th percentile in percent, each by its nearest rank. Without loads they are 0.
  static void GetPercentile(std::span<const float> loads, int& p10, int& p50, int& p90, int& p99);

 private:
  using Ring = std::array<float, std::chrono::hours(1) / kTickPeriod>;

  Ring system_loads_{};
  Ring process_loads_{};
  std::size_t sample_count_ = 0;  // ever taken; the next one replaces the oldest
  CpuSampler sampler_;
};

}  // namespace talvo
