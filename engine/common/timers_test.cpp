// What a Debouncer and a RecurringTimer run, and how they end.
#include "common/timers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <stdexcept>

#include "support/event.h"
#include "support/running_dispatcher.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using support::Event;

// Returns when everything that is due by then has run.
void WaitUntilDue(Dispatcher& dispatcher, std::chrono::milliseconds delay) {
  Event due;
  dispatcher.DispatchAfter(delay, [&] { due.set(); });
  ASSERT_TRUE(due.wait());
}

TEST(Debouncer, RunsOnlyTheLastFunctionAndOnce) {
  RunningDispatcher dispatcher;
  Debouncer debouncer(dispatcher);
  int replaced = 0, runs = 0;
  // Both calls are made within one function on the loop, so the first, though due at once, can't
  // run before the second takes its place.
  dispatcher.DispatchWait([&] {
    debouncer.Invoke([&] { ++replaced; }, 0ms);
    debouncer.Invoke([&] { ++runs; }, 1ms);
  });
  WaitUntilDue(dispatcher, 5ms);
  EXPECT_EQ(replaced, 0);
  EXPECT_EQ(runs, 1);
  // A timer that has fired can be used again.
  debouncer.Invoke([&] { ++runs; }, 0ms);
  WaitUntilDue(dispatcher, 1ms);
  EXPECT_EQ(runs, 2);
}

TEST(RecurringTimer, RunsUntilItsFunctionReplacesOrCancelsIt) {
  RunningDispatcher dispatcher;
  RecurringTimer timer(dispatcher);
  int runs = 0;
  Event cancelled;
  const auto cancel = [&] {
    timer.Cancel();
    ++runs;
    cancelled.set();
  };
  const auto replace_at_third_run = [&] {
    if (++runs < 3) throw std::runtime_error("a run that fails doesn't end the timer");
    timer.Invoke(cancel, 1ms);
  };
  timer.Invoke(replace_at_third_run, 1ms);
  ASSERT_TRUE(cancelled.wait());
  // Several periods long, so a function that was wrongly put back would run and be counted.
  WaitUntilDue(dispatcher, 5ms);
  // Two runs that throw, a third that replaces the function and a fourth that cancels it.
  EXPECT_EQ(runs, 4);
}

TEST(Timers, ReleaseTheirFunctionWhenCancelledAndWhenTheLoopEnds) {
  RunningDispatcher dispatcher;
  Debouncer cancelled(dispatcher), ended(dispatcher), late(dispatcher);
  auto held = std::make_shared<int>();
  const auto function = [held] { FAIL(); };
  // Two owners, `held` and the copy inside `function`; each further copy of the function adds one.
  const long idle = held.use_count();
  cancelled.Invoke(function, 1h);
  EXPECT_GT(held.use_count(), idle);
  cancelled.Cancel();
  // Cancel() has destroyed the function itself; only an empty one still waits out the hour.
  EXPECT_EQ(held.use_count(), idle);
  ended.Invoke(function, 1h);
  dispatcher.End();
  EXPECT_EQ(held.use_count(), idle);
  // After the end the loop keeps nothing, so the function is released at once and its FAIL() never
  // runs.
  late.Invoke(function, 0ms);
  EXPECT_EQ(held.use_count(), idle);
}

template <typename T>
class AnyTimer : public testing::Test {};
using TimerTypes = testing::Types<Debouncer, RecurringTimer>;
TYPED_TEST_SUITE(AnyTimer, TimerTypes);

TYPED_TEST(AnyTimer, MayBeDestroyedByItsOwnFunction) {
  RunningDispatcher dispatcher;
  std::optional<TypeParam> timer(dispatcher);
  Event destroyed;
  timer->Invoke(
      [&] {
        // The destructor sees that its own thread is the runner and doesn't wait for itself.
        // Fire() still holds the function and the state, so the next line may use what was
        // captured.
        timer.reset();
        destroyed.set();
      },
      0ms);
  ASSERT_TRUE(destroyed.wait());
}

TYPED_TEST(AnyTimer, DestructorWaitsForARunningFunction) {
  RunningDispatcher dispatcher;
  // Many rounds, because how the two threads interleave differs from one to the next.
  for (int round = 0; round < 100; ++round) {
    Event running, destroying;
    std::atomic<bool> ended = false;
    {
      TypeParam timer(dispatcher);
      timer.Invoke(
          [&] {
            timer.Cancel();  // one run is enough
            running.set();
            // Keeps the function running until the other thread is about to leave the block and
            // destroy the timer.
            EXPECT_TRUE(destroying.wait());
            ended = true;
          },
          0ms);
      ASSERT_TRUE(running.wait());
      destroying.set();
    }
    // Set as the function's last step, so it is certain here only if the destructor waited.
    ASSERT_TRUE(ended);
  }
}

}  // namespace
}  // namespace talvo
