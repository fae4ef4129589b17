// Loads from two readings, the count of cores, and what this machine tells.
#include "common/cpu_sampler.h"

#include <gtest/gtest.h>

#include <sstream>

namespace talvo {
namespace {

// Checks the arithmetic and the core count with made-up figures, then reads the real machine,
// where just bounds can be expected.
TEST(CpuSampler, DividesWhatPassedBetweenTwoReadings) {
  // Needed for its constructor: logical_cpus_, the limit expected below, is 0 until there has been
  // a sampler.
  const CpuSampler sampler;
  CpuSampler::CpuStats stats;
  const auto load = [&](std::uint64_t total, std::uint64_t busy) {
    CpuSampler::UpdateCpuLoad(7, total, busy, stats);
    return stats.load;
  };
  EXPECT_EQ(load(1000, 500), 0.5f);
  // (750 - 500) / (2000 - 1000) = 0.25.
  EXPECT_EQ(load(2000, 750), 0.25f);
  EXPECT_EQ(load(1999, 800), 0.25f) << "ran backwards";
  EXPECT_EQ(load(2000, 749), 0.25f) << "ran backwards";
  EXPECT_EQ(load(2000, 900), 0) << "no time passed";
  // One unit passed but far more was busy, so the load is cut to the number of processors.
  EXPECT_EQ(load(2001, 1'000'000), CpuSampler::logical_cpus_);
  EXPECT_EQ(stats.last_update_ms, 7);
}

TEST(CpuSampler, CountsDistinctCores) {
  const auto cpu = [](int processor, int core) {
    std::ostringstream text;
    text << "processor\t: 0\nphysical id\t: " << processor << "\ncore id\t\t: " << core
         << "\ncpu cores : 2\n\n";
    return text.str();
  };
  // Core 0 of processor 0 comes twice and counts once; core 0 of processor 1 is another core.
  std::istringstream four_threads(cpu(0, 0) + cpu(0, 1) + cpu(0, 0) + cpu(1, 0)), silent("processor : 0\n");
  EXPECT_EQ(CpuSampler::CountCores(four_threads), 3);
  EXPECT_EQ(CpuSampler::CountCores(silent), 0);
}

TEST(CpuSampler, KnowsThisMachine) {
  CpuSampler sampler;
  sampler.Init();
  // The spinning itself uses processor time, so the load leaves 0 once a new measurement is due.
  while (sampler.GetProcessLoad() == 0) {
  }
  EXPECT_LE(sampler.GetProcessLoad(), CpuSampler::logical_cpus_);
  EXPECT_GE(sampler.GetSystemLoad(), 0);
  EXPECT_LE(sampler.GetSystemLoad(), 1);
  EXPECT_GE(CpuSampler::logical_cpus_, CpuSampler::physical_cpus_);
  EXPECT_GE(CpuSampler::physical_cpus_, 1);
  EXPECT_GT(CpuSampler::GetProcessMemoryUsageMB(), 0);
}

}  // namespace
}  // namespace talvo
