// Telemetry events on their way from the engine half through the actor to the user service, beside the same
// texts in a bare locked queue between two threads.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <semaphore>
#include <string>
#include <thread>

#include "sdk/sdk_impl.h"
#include "support/fake_user_service.h"

namespace {

// Both benchmarks send kEvents texts per iteration and then block on a binary semaphore, which the
// receiving side releases once it has counted a whole batch. An iteration therefore covers the
// full way of every text, not just the sending. One batch is through before the next begins, so
// the queue starts each iteration empty.
constexpr int kEvents = 1000;  // in one go: as many as find room in the queue
const std::string kEvent = R"({"streamId":"0b6f8d3e","processedMs":2000,"engaged":true})";

class Counter final : public support::FakeUserService {
 public:
  Counter(support::FakeUser& user, std::binary_semaphore& all_here)
      : FakeUserService(user), all_here_(all_here) {}

  void handle_telemetry_event(talvo_sdk::types::enums::TelemetryEventType, const std::string&,
                              const std::stop_token&) override {
    // The count runs on over all iterations and releases at 1000, 2000 and so on. The sender
    // acquires before it sends again, so the semaphore never exceeds its maximum of one; a single
    // lost event would leave the sender waiting.
    if (++count_ % kEvents == 0) all_here_.release();
  }

 private:
  std::binary_semaphore& all_here_;
  int count_ = 0;
};

void ActorMessages(benchmark::State& state) {
  support::FakeUser user;
  std::binary_semaphore all_here(0);
  talvo_sdk::sdk::SdkImpl sdk({}, {}, [&](auto&&...) { return std::make_unique<Counter>(user, all_here); });
  for (auto _ : state) {
    for (int i = 0; i < kEvents; ++i) sdk.send_telemetry_event(16, kEvent);
    all_here.acquire();
  }
  state.SetItemsProcessed(state.iterations() * kEvents);
}
BENCHMARK(ActorMessages)->UseRealTime()->Unit(benchmark::kMicrosecond);

void ActorMessagesBareQueue(benchmark::State& state) {
  std::binary_semaphore all_here(0);
  std::mutex mutex;
  std::condition_variable_any added;
  std::deque<std::string> queue;
  // Declared last, so destroyed first: its destructor requests the stop and joins while the mutex,
  // the condition and the queue still exist.
  const std::jthread reader([&](const std::stop_token& stop) {
    for (int count = 0;;) {
      std::unique_lock lock(mutex);
      // False only when a stop is requested and the queue is empty.
      if (!added.wait(lock, stop, [&] { return !queue.empty(); })) return;
      const std::string text = std::move(queue.front());
      queue.pop_front();
      lock.unlock();
      if (++count % kEvents == 0) all_here.release();
    }
  });
  for (auto _ : state) {
    for (int i = 0; i < kEvents; ++i) {
      const std::lock_guard lock(mutex);
      queue.push_back(kEvent);
      added.notify_one();
    }
    all_here.acquire();
  }
  state.SetItemsProcessed(state.iterations() * kEvents);
}
BENCHMARK(ActorMessagesBareQueue)->UseRealTime()->Unit(benchmark::kMicrosecond);

}  // namespace
