// Notices when a converter is too slow for real time: it counts the model calls that took longer than the
// sound that they converted.
//
//   PerfMonitor monitor("Microphone");
//   monitor.Configure(block_ms);
//   {
//     const PerfMonitor::Snapshot snapshot(monitor);
//     model.ProcessSamples(block);
//   }
//   monitor.GetDropCountAndReset();  // may run on another thread than the rest
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "common/cpu_sampler.h"

namespace talvo {

class PerfMonitor {
 public:
  using Clock = std::chrono::steady_clock;

  // The length of its life is the length of a call.
  class Snapshot {
   public:
    explicit Snapshot(PerfMonitor& monitor) : monitor_(monitor) {}
    ~Snapshot();
    Snapshot(const Snapshot&) = delete;
    Snapshot& operator=(const Snapshot&) = delete;

   private:
    PerfMonitor& monitor_;
    const Clock::time_point start_ = Clock::now();
  };

  // The name stands in the log.
  explicit PerfMonitor(std::string_view name);

  // Calls above the threshold are too slow; 160 ms until it is set.
  void Configure(std::int64_t threshold_ms);
  // What a Snapshot reports. Slow calls are logged together, about once a second.
  void TakeSnapshot(std::int64_t elapsed_ms, Clock::time_point now = Clock::now());
  std::uint32_t GetDropCountAndReset() { return drop_count_.exchange(0); }

 private:
  void LogSlowCalls(std::uint32_t total);

  const std::string name_;
  std::int64_t threshold_ms_ = 160;
  std::atomic<std::uint32_t> drop_count_ = 0;
  std::vector<std::int64_t> slow_times_ms_;  // since the last line in the log
  Clock::time_point last_log_ = Clock::now();
  CpuSampler sampler_;
};

}  // namespace talvo
