// Both clocks keep the same promises about waits.
#include "utils/tasks/clock.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <future>
#include <thread>

#include "support/manual_clock.h"

namespace talvo_sdk::tasks {
namespace {

using namespace std::chrono_literals;

// Runs the same tests on the real clock and on a manual one, chosen by the bool parameter. Each
// test starts a sleep or wait on another thread, then lets time pass, meets the condition or
// requests a stop, and checks what the wait returned. A separate test at the end covers the real
// clock in a forked child.
class ClockTest : public testing::TestWithParam<bool> {
 protected:
  // Lets the time pass for somebody who sleeps this long.
  void pass(std::chrono::milliseconds delay) {
    // On the real clock time passes by itself. The manual one may only move once the sleeper has
    // set its deadline; moved earlier, it would push that deadline ahead too, and the sleeper
    // would not wake.
    if (&clock_ != &manual_) return;
    ASSERT_TRUE(manual_.await_sleeper(delay));
    manual_.advance(delay);
  }

  support::ManualClock manual_;
  Clock& clock_ = GetParam() ? Clock::real() : manual_;
};

INSTANTIATE_TEST_SUITE_P(, ClockTest, testing::Bool(),
                         [](const auto& tested) { return tested.param ? "Real" : "Manual"; });

TEST_P(ClockTest, SleepsUntilTheTimeOrAStop) {
  const auto sleep = [&](std::chrono::milliseconds delay, const std::stop_token& stop) {
    // The async policy forces a thread of its own. A deferred call would not start before get(),
    // and `pass` would find no sleeper.
    return std::async(std::launch::async, [=, this] { return clock_.sleep_for(delay, stop); });
  };
  const auto before = clock_.now();
  auto whole = sleep(30ms, {});
  pass(30ms);
  EXPECT_TRUE(whole.get());
  EXPECT_GE(clock_.now(), before + 30ms);

  std::stop_source stop;
  auto stopped = sleep(1h, stop.get_token());
  // The stop may come before or after the sleep has begun; the result is false either way.
  stop.request_stop();
  EXPECT_FALSE(stopped.get());

  EXPECT_TRUE(clock_.sleep_for(-1s, {}));
  EXPECT_FALSE(clock_.sleep_until(before, stop.get_token())) << "a stop counts even when the time has come";
  // The longest value is cut to 100 years, 876000 hours, which is still later than 99 years,
  // 867240 hours. Added uncut, it would overflow.
  EXPECT_GT(clock_.after(std::chrono::milliseconds::max()), clock_.after(24h * 365 * 99)) << "overflow";
}

TEST_P(ClockTest, WaitsUntilTheConditionTheTimeOrAStop) {
  std::mutex mutex;
  std::condition_variable_any changed;
  std::stop_source stop;
  bool ready = false;
  const auto wait = [&](std::chrono::milliseconds delay) {
    return std::async(std::launch::async, [&, delay] {
      std::unique_lock lock(mutex);
      return clock_.wait_until(changed, lock, stop.get_token(), clock_.after(delay), [&] { return ready; });
    });
  };

  auto timed_out = wait(30ms);
  pass(30ms);
  EXPECT_FALSE(timed_out.get());

  auto met = wait(1h);
  {
    // Changing the flag under the mutex keeps the change from falling between the waiter's check
    // and its sleep, where the notification would be lost.
    const std::lock_guard lock(mutex);
    ready = true;
  }
  changed.notify_all();
  EXPECT_TRUE(met.get());

  // No lock is needed here, as the previous waiter has returned and the next hasn't started.
  ready = false;
  auto stopped = wait(1h);
  stop.request_stop();
  EXPECT_FALSE(stopped.get());
}

// What the parent's sleepers have left in the clock must not hold up a forked child's own. ThreadSanitizer lets no
// such child start threads.
#ifndef __SANITIZE_THREAD__
TEST(RealClock, IsRenewedInAForkedChild) {
  const auto sleep = [](const std::stop_token& stop) { Clock::real().sleep_for(1h, stop); };
  const auto child = [&] {
    for (int round = 0; round < 3; ++round) {
      // At the end of each round the jthread requests a stop and joins. A sleeper that can't wake
      // would therefore hang the child, and the test with it.
      std::jthread sleeper(sleep);
      std::this_thread::sleep_for(20ms);
    }
    // Ends the child at once, without running destructors or exit handlers; the parent's threads
    // don't exist here and can't be joined.
    std::_Exit(0);
  };
  // These must be asleep in the clock when the child is forked, hence the pause below. Their
  // destructors stop them when the test ends.
  const std::jthread sleepers[] = {std::jthread(sleep), std::jthread(sleep)};
  std::this_thread::sleep_for(20ms);
  EXPECT_EXIT(child(), testing::ExitedWithCode(0), "");
}
#endif

}  // namespace
}  // namespace talvo_sdk::tasks
