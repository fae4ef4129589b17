// Measures our way of doing something beside the bare one, in turns, so that a busy machine disturbs both
// alike:
//
//   void BM_Block(benchmark::State& state) { SideBySide(state, [&] { Ours(); }, [&] { Bare(); }); }
//   BENCHMARK(BM_Block);
//
// The time is ours; "bare_us" is the other's, and "ratio" says how many times longer we take. All are
// medians.
#pragma once

#include <algorithm>
#include <chrono>
#include <vector>

#include <benchmark/benchmark.h>

// `prepare` runs before each turn of either, and is not measured.
template <typename Ours, typename Bare>
void SideBySide(benchmark::State& state, Ours ours, Bare bare, void (*prepare)() = nullptr) {
  const auto seconds = [&](auto& function) {
    if (prepare) prepare();
    const auto start = std::chrono::steady_clock::now();
    function();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  const auto median = [](std::vector<double>& times) {
    const auto middle = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2);
    std::nth_element(times.begin(), middle, times.end());
    return *middle;
  };
  std::vector<double> our_times, bare_times;
  for (auto _ : state) {
    our_times.push_back(seconds(ours));
    bare_times.push_back(seconds(bare));
    state.SetIterationTime(our_times.back());
  }
  const double our_median = median(our_times);
  const double bare_median = median(bare_times);
  state.counters["ours_us"] = 1e6 * our_median;
  state.counters["bare_us"] = 1e6 * bare_median;
  state.counters["ratio"] = our_median / bare_median;
}
