// Lines per second from several threads into the log file, beside spdlog's asynchronous file logger. The
// clock runs from the first line until the last one has reached the system.
#include <benchmark/benchmark.h>
#include <spdlog/async.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/basic_file_sink.h>

#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "support/temporary_directory.h"
#include "utils/log/log_file.h"
#include "utils/log/writer.h"

namespace talvo_sdk::logging {
namespace {

// Both benchmarks hand seconds_of a function that logs one line and one that waits for the output.
// It runs the first on kThreads threads at once, then the second, and returns the time of both
// together as the iteration's manual time. Opening the directory, the file and the logger stays
// outside the clock.
constexpr int kThreads = 4;
constexpr int kLines = 25'000;  // of each thread: all together fit into both queues
// 4 threads of 25,000 lines make 100,000, which fits into 128,000 places, so no logging thread has
// to wait for room.
constexpr std::size_t kSpdlogQueue = 128'000;
constexpr std::string_view kUrl = "https://account.example.com/api/v1/sdk/endpoints";

double seconds_of(const std::function<void(int line)>& log, const std::function<void()>& finish) {
  const auto begin = std::chrono::steady_clock::now();
  {
    // The inner scope joins the threads at its end, so finish() runs only after every line has
    // been handed over.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&] {
        for (int line = 0; line < kLines; ++line) log(line);
      });
    }
  }
  finish();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

void LogLines(benchmark::State& state) {
  for (auto _ : state) {
    const support::TemporaryDirectory directory;
    LogFile file(directory.path(), tasks::Clock::real());
    Writer writer(file, tasks::Clock::real());
    // The order matters: the writer is started only if the file could be opened.
    if (!file.open() || !writer.start()) return state.SkipWithError("no log");
    state.SetIterationTime(seconds_of(
        [&](int line) {
          writer.add(Level::Info, "HttpClient", "API response {} from {}", fmt::make_format_args(line, kUrl));
        },
        [&] { writer.finish(std::chrono::minutes(1)); }));
  }
  state.SetItemsProcessed(state.iterations() * kThreads * kLines);
}
BENCHMARK(LogLines)->UseManualTime()->Unit(benchmark::kMillisecond);

void LogLinesBareSpdlog(benchmark::State& state) {
  for (auto _ : state) {
    const support::TemporaryDirectory directory;
    auto pool = std::make_shared<spdlog::details::thread_pool>(kSpdlogQueue, 1);
    auto sink = std::make_shared<spdlog::sinks::basic_file_sink_mt>(directory.path() / "spdlog.log");
    auto logger = std::make_shared<spdlog::async_logger>("bench", sink, pool);
    logger->set_formatter(std::make_unique<spdlog::pattern_formatter>(
        "[%Y-%m-%dT%H:%M:%S.%eZ] [%t] [%-5l] HttpClient: %v", spdlog::pattern_time_type::utc));
    state.SetIterationTime(seconds_of([&](int line) { logger->info("API response {} from {}", line, kUrl); },
                                      [&] {
                                        // The queued messages share ownership of the logger, so it
                                        // lives on until they are written. Dropping the pool,
                                        // whose only owner is here, then joins its thread.
                                        logger.reset();
                                        pool.reset();  // returns when its thread has written all
                                        // The sink is still held here for this: its file is
                                        // buffered, and the last lines reach the system only with
                                        // the flush.
                                        sink->flush();
                                      }));
  }
  state.SetItemsProcessed(state.iterations() * kThreads * kLines);
}
BENCHMARK(LogLinesBareSpdlog)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace talvo_sdk::logging
