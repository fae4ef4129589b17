// How busy the processors are, how many there are, and how much memory the process has.
//
//   CpuSampler sampler;
//   sampler.Init();
//   ...
//   sampler.GetSystemLoad();  // since Init()
//
// One thread uses a sampler at a time.
#pragma once

#include <cstdint>
#include <istream>

namespace talvo {

class CpuSampler {
 public:
  // Known as soon as there has been a sampler, and the same ever after.
  static inline std::int32_t logical_cpus_ = 0;
  static inline std::int32_t physical_cpus_ = 0;

  struct CpuStats {
    std::uint64_t total = 0;  // both count up, in the same unit
    std::uint64_t busy = 0;
    float load = 0;                   // busy / total between the last two readings
    std::int64_t last_update_ms = 0;  // 0: never
  };

  CpuSampler();

  // Takes the reading that the first loads are measured from.
  void Init();

  // Measured at most about once a second; in between, and when the system gives no figures, the last load
  // stands.
  float GetProcessLoad();  // in processors: 1.5 is one and a half
  float GetSystemLoad();   // of the whole machine, from 0 to 1

  // Of the memory that is really in use; 0 when unknown.
  static std::int32_t GetProcessMemoryUsageMB();

  // The steps of the above, for their tests. Figures that run backwards are ignored.
  static void UpdateCpuLoad(std::int64_t now_ms, std::uint64_t total, std::uint64_t busy, CpuStats& stats);
  // Distinct cores in a text like /proc/cpuinfo; 0 when it doesn't tell.
  static std::int32_t CountCores(std::istream& cpuinfo);

 private:
  CpuStats process_;  // microseconds
  CpuStats system_;   // clock ticks of all processors
};

}  // namespace talvo
