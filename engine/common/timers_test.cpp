// What a Debouncer and a RecurringTimer run, and how they end.
#include "common/timers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <optional>
#include <stdexcept>

#include "support/running_dispatcher.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;

void WaitFor(std::promise<void>& event) {
  ASSERT_EQ(event.get_future().wait_for(10s), std::future_status::ready);
}

// Returns when everything that is due by then has run.
void WaitUntilDue(Dispatcher& dispatcher, std::chrono::milliseconds delay) {
  std::promise<void> due;
  dispatcher.DispatchAfter(delay, [&] { due.set_value(); });
  WaitFor(due);
}

TEST(Debouncer, RunsOnlyTheLastFunctionAndOnce) {
  RunningDispatcher dispatcher;
  Debouncer debouncer(dispatcher);
  int replaced = 0, runs = 0;
  dispatcher.DispatchWait([&] {
    debouncer.Invoke([&] { ++replaced; }, 0ms);
    debouncer.Invoke([&] { ++runs; }, 1ms);
  });
  WaitUntilDue(dispatcher, 5ms);
  EXPECT_EQ(replaced, 0);
  EXPECT_EQ(runs, 1);
  debouncer.Invoke([&] { ++runs; }, 0ms);
  WaitUntilDue(dispatcher, 1ms);
  EXPECT_EQ(runs, 2);
}

TEST(RecurringTimer, RunsUntilItsFunctionReplacesOrCancelsIt) {
  RunningDispatcher dispatcher;
  RecurringTimer timer(dispatcher);
  int runs = 0;
  std::promise<void> cancelled;
  const auto cancel = [&] {
    timer.Cancel();
    ++runs;
    cancelled.set_value();
  };
  const auto replace_at_third_run = [&] {
    if (++runs < 3) throw std::runtime_error("a run that fails doesn't end the timer");
    timer.Invoke(cancel, 1ms);
  };
  timer.Invoke(replace_at_third_run, 1ms);
  WaitFor(cancelled);
  WaitUntilDue(dispatcher, 5ms);
  EXPECT_EQ(runs, 4);
}

TEST(Timers, ReleaseTheirFunctionWhenCancelledAndWhenTheLoopEnds) {
  RunningDispatcher dispatcher;
  Debouncer cancelled(dispatcher), ended(dispatcher), late(dispatcher);
  auto held = std::make_shared<int>();
  const auto function = [held] { FAIL(); };
  const long idle = held.use_count();
  cancelled.Invoke(function, 1h);
  EXPECT_GT(held.use_count(), idle);
  cancelled.Cancel();
  EXPECT_EQ(held.use_count(), idle);
  ended.Invoke(function, 1h);
  dispatcher.End();
  EXPECT_EQ(held.use_count(), idle);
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
  std::promise<void> destroyed;
  timer->Invoke(
      [&] {
        timer.reset();
        destroyed.set_value();
      },
      0ms);
  WaitFor(destroyed);
}

TYPED_TEST(AnyTimer, DestructorWaitsForARunningFunction) {
  RunningDispatcher dispatcher;
  for (int round = 0; round < 100; ++round) {
    std::promise<void> running, destroying;
    std::atomic<bool> ended = false;
    {
      TypeParam timer(dispatcher);
      timer.Invoke(
          [&] {
            timer.Cancel();  // one run is enough
            running.set_value();
            WaitFor(destroying);
            ended = true;
          },
          0ms);
      WaitFor(running);
      destroying.set_value();
    }
    ASSERT_TRUE(ended);
  }
}

}  // namespace
}  // namespace talvo
