// The log line tells the machine's load too: a slow model and a busy machine look the same otherwise.
#include "metering/perf_monitor.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "common/log.h"

namespace talvo {
namespace {

constexpr auto kBetweenLines = std::chrono::milliseconds(1001);

}  // namespace

PerfMonitor::Snapshot::~Snapshot() {
  const Clock::time_point now = Clock::now();
  monitor_.TakeSnapshot(std::chrono::duration_cast<std::chrono::milliseconds>(now - start_).count(), now);
}

PerfMonitor::PerfMonitor(std::string_view name) : name_(name) {
  sampler_.Init();
}

void PerfMonitor::Configure(std::int64_t threshold_ms) {
  threshold_ms_ = threshold_ms;
  Log().info("PerfMonitor::Configure {} threshold:{}ms", name_, threshold_ms);
}

void PerfMonitor::TakeSnapshot(std::int64_t elapsed_ms, Clock::time_point now) {
  if (elapsed_ms <= threshold_ms_) return;
  const std::uint32_t total = ++drop_count_;
  slow_times_ms_.push_back(elapsed_ms);
  if (now - last_log_ < kBetweenLines) return;
  last_log_ = now;
  LogSlowCalls(total);
  slow_times_ms_.clear();
}

void PerfMonitor::LogSlowCalls(std::uint32_t total) {
  const float process =
      sampler_.GetProcessLoad() / static_cast<float>(std::max(CpuSampler::logical_cpus_, 1));
  Log().info(
      "PerfMonitor frame drop detected {} totalDropCount:{} threshold:{}ms procTimes:[{}]ms process:{:.1f}% "
      "system:{:.1f}%",
      name_, total, threshold_ms_, fmt::join(slow_times_ms_, " "), process * 100,
      sampler_.GetSystemLoad() * 100);
}

}  // namespace talvo
