// Figures come from /proc and from getrusage().
#include "common/cpu_sampler.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "common/log.h"

namespace talvo {
namespace {

// A little less than a second, so that a timer of one second always gets news.
constexpr std::int64_t kRefreshMs = 950;

struct Times {
  std::uint64_t total;
  std::uint64_t busy;
};

template <typename Unit>
std::int64_t SteadyNow() {
  return std::chrono::duration_cast<Unit>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

std::optional<Times> ReadProcessTimes() {
  rusage usage{};
  if (getrusage(RUSAGE_SELF, &usage) != 0) {
    Log().debug("getrusage failed");
    return std::nullopt;
  }
  const std::uint64_t busy = (usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1'000'000 +
                             usage.ru_utime.tv_usec + usage.ru_stime.tv_usec;
  return Times{static_cast<std::uint64_t>(SteadyNow<std::chrono::microseconds>()), busy};
}

std::optional<Times> ReadSystemTimes() {
  std::ifstream stat("/proc/stat");
  std::string cpu;
  std::uint64_t user, nice, system, idle;
  if (!(stat >> cpu >> user >> nice >> system >> idle) || cpu != "cpu") return std::nullopt;
  const std::uint64_t busy = user + nice + system;
  return Times{busy + idle, busy};
}

void Refresh(CpuSampler::CpuStats& stats, std::optional<Times> read()) {
  const std::int64_t now_ms = SteadyNow<std::chrono::milliseconds>();
  if (stats.last_update_ms != 0 && now_ms - stats.last_update_ms < kRefreshMs) return;
  if (const auto times = read()) CpuSampler::UpdateCpuLoad(now_ms, times->total, times->busy, stats);
}

void CountProcessors() {
  CpuSampler::logical_cpus_ = static_cast<std::int32_t>(sysconf(_SC_NPROCESSORS_ONLN));
  std::ifstream cpuinfo("/proc/cpuinfo");
  const std::int32_t cores = CpuSampler::CountCores(cpuinfo);
  CpuSampler::physical_cpus_ = cores > 0 ? cores : CpuSampler::logical_cpus_;
}

}  // namespace

CpuSampler::CpuSampler() {
  static std::once_flag counted;
  std::call_once(counted, CountProcessors);
}

void CpuSampler::Init() {
  GetProcessLoad();
  GetSystemLoad();
  process_.last_update_ms = system_.last_update_ms = 0;
}

float CpuSampler::GetProcessLoad() {
  Refresh(process_, ReadProcessTimes);
  return process_.load;
}

float CpuSampler::GetSystemLoad() {
  Refresh(system_, ReadSystemTimes);
  return system_.load;
}

std::int32_t CpuSampler::GetProcessMemoryUsageMB() {
  std::ifstream statm("/proc/self/statm");
  std::int64_t size, resident;
  if (!(statm >> size >> resident)) return 0;
  return static_cast<std::int32_t>(resident * sysconf(_SC_PAGESIZE) / (1024 * 1024));
}

void CpuSampler::UpdateCpuLoad(std::int64_t now_ms, std::uint64_t total, std::uint64_t busy,
                               CpuStats& stats) {
  stats.last_update_ms = now_ms;
  if (total < stats.total || busy < stats.busy) {
    Log().debug("Inconsistent time values are passed. ignored");
    return;
  }
  const auto busy_since = static_cast<float>(busy - stats.busy);
  const float load = total == stats.total ? 0 : busy_since / static_cast<float>(total - stats.total);
  stats.load = std::min(load, static_cast<float>(logical_cpus_));
  stats.total = total;
  stats.busy = busy;
}

std::int32_t CpuSampler::CountCores(std::istream& cpuinfo) {
  std::set<std::pair<int, int>> cores;
  std::optional<int> processor, core;
  for (std::string line; std::getline(cpuinfo, line);) {
    const auto read = [&line](const char* name, std::optional<int>& id) {
      const std::size_t colon = line.find(':');
      if (line.find(name) < colon && colon != std::string::npos) id = std::atoi(line.c_str() + colon + 1);
    };
    read("physical id", processor);
    read("core id", core);
    if (!processor || !core) continue;
    cores.emplace(*processor, *core);
    processor = core = std::nullopt;
  }
  return static_cast<std::int32_t>(cores.size());
}

}  // namespace talvo
