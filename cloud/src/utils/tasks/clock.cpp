// The machine's clock, and the waits that all clocks share.
#include "utils/tasks/clock.h"

#include <pthread.h>

#include <algorithm>
#include <new>

namespace talvo_sdk::tasks {
namespace {

class RealClock final : public Clock {
 public:
  Time now() const override { return std::chrono::steady_clock::now(); }
  WallTime wall_now() const override { return std::chrono::system_clock::now(); }

  bool wait_until(std::condition_variable_any& changed, std::unique_lock<std::mutex>& lock,
                  const std::stop_token& stop, Time deadline,
                  const std::function<bool()>& condition) override {
    return changed.wait_until(lock, stop, deadline, condition);
  }
};

}  // namespace

Clock& Clock::real() {
  // Never destroyed: a host may end its process while our threads still wait.
  static Clock& clock = *new RealClock;
  // In a forked child it would go on counting the parent's sleepers, and the first one to wake would wait for them.
  [[maybe_unused]] static const int renewed =
      pthread_atfork(nullptr, nullptr, [] { new (&clock) RealClock; });
  return clock;
}

Clock::Time Clock::after(std::chrono::milliseconds delay) const {
  return now() + std::clamp(delay, std::chrono::milliseconds::zero(), kLongestDelay);
}

bool Clock::sleep_until(Time deadline, const std::stop_token& stop) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  wait_until(never_, lock, stop, deadline, [] { return false; });
  return !stop.stop_requested();
}

bool Clock::sleep_for(std::chrono::milliseconds delay, const std::stop_token& stop) {
  return sleep_until(after(delay), stop);
}

}  // namespace talvo_sdk::tasks
