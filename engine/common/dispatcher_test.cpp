// Order, delays, failures and the end of a Dispatcher's loop.
#include "common/dispatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "support/event.h"
#include "support/running_dispatcher.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Drives the loop from outside, from its own functions and across its end. Some tests call Run()
// on the test's thread, where everything is over when it returns; the others have a second thread
// and need a wait or a join before they look at results. What was dropped shows in reference
// counts, in false from DispatchWait(), or in a FAIL() that is not reached.
TEST(Dispatcher, RunsFunctionsInOrderOnTheLoopsThread) {
  Dispatcher dispatcher;
  std::vector<std::string> order;
  const auto note = [&](const char* text) { return [&order, text] { order.push_back(text); }; };
  dispatcher.Post(note("posted before Run"));
  std::thread thread([&] { dispatcher.Run(); });
  // This comes from another thread and is queued. Inside it, Post() queues behind the running
  // function, while Dispatch() and DispatchWait() run theirs in place, so the note posted first is
  // written last of the three.
  dispatcher.Dispatch([&] {
    dispatcher.Post(note("posted on the loop"));
    dispatcher.Dispatch(note("dispatched on the loop"));
    EXPECT_TRUE(dispatcher.DispatchWait(note("waited for on the loop")));
    EXPECT_TRUE(dispatcher.OnLoopThread());
  });
  // Returns after the function above has ended, so its posted note is already in the queue.
  // Without this wait, "waited for" could get in ahead of "posted on the loop".
  EXPECT_TRUE(dispatcher.DispatchWait([] {}));
  EXPECT_TRUE(dispatcher.DispatchWait(note("waited for")));
  EXPECT_FALSE(dispatcher.OnLoopThread());
  dispatcher.Stop();
  thread.join();
  EXPECT_THAT(order, ElementsAre("posted before Run", "dispatched on the loop", "waited for on the loop",
                                 "posted on the loop", "waited for"));
}

TEST(Dispatcher, RunsDelayedFunctionsWhenTheyAreDue) {
  RunningDispatcher dispatcher;
  std::vector<int> order;
  support::Event last;
  const auto start = std::chrono::steady_clock::now();
  dispatcher.DispatchAfter(1h, [] { FAIL(); });  // holds up none of the others
  // A delay below zero is already due.
  dispatcher.DispatchAfter(-1ms, [&] { order.push_back(-1); });
  dispatcher.DispatchAfter(20ms, [&] { order.push_back(20); });
  dispatcher.DispatchAfter(30ms, [&] { last.set(); });
  ASSERT_TRUE(last.wait());
  EXPECT_GE(std::chrono::steady_clock::now() - start, 30ms);
  EXPECT_THAT(order, ElementsAre(-1, 20));
}

TEST(Dispatcher, OutlivesFunctionsThatThrow) {
  RunningDispatcher dispatcher;
  dispatcher.Post([] { throw std::runtime_error("posted"); });
  // An int is no std::exception and takes the catch-all branch of RunLogged().
  dispatcher.DispatchAfter(0ms, [] { throw 1; });
  EXPECT_FALSE(dispatcher.DispatchWait([] { throw std::runtime_error("waited for"); }));
  EXPECT_TRUE(dispatcher.DispatchWait([&] {
    // The inner call catches its own exception, so the outer function still runs to its end and
    // reports true.
    dispatcher.Dispatch([] { throw std::runtime_error("dispatched on the loop"); });
    EXPECT_FALSE(dispatcher.DispatchWait([] { throw std::runtime_error("waited for on the loop"); }));
  }));
}

TEST(Dispatcher, DropsWhatHasNotBegunAtTheEnd) {
  Dispatcher dispatcher;
  auto held = std::make_shared<int>();
  const std::weak_ptr<int> released = held;
  // The only strong reference moves into this function. Each copy in a queue adds one, so a count
  // of 1 later means that no copy is left.
  const Dispatcher::Function never = [held = std::exchange(held, nullptr)] { FAIL(); };
  const auto hand_over = [&] {
    dispatcher.Post(never);
    dispatcher.DispatchAfter(0ms, never);
    dispatcher.DispatchAfter(1h, never);
  };
  // Stop() leaves the queue in place while Run() is active, so these functions still enter it.
  // They go when Run() destroys it.
  dispatcher.Post([&] {
    dispatcher.Stop();
    hand_over();
  });
  hand_over();
  dispatcher.Run();
  EXPECT_EQ(released.use_count(), 1) << "the queue still holds functions";
  hand_over();
  dispatcher.Dispatch(never);
  // Post() destroys the function unqueued, and the promise with it; the broken promise wakes the
  // wait with false.
  EXPECT_FALSE(dispatcher.DispatchWait(never));
  dispatcher.Run();
  EXPECT_EQ(released.use_count(), 1);
}

TEST(Dispatcher, WakesEveryWaiterAtTheEnd) {
  for (int round = 0; round < 200; ++round) {
    RunningDispatcher dispatcher;
    std::atomic<int> runs = 0, successes = 0;
    std::vector<std::thread> waiters;
    for (int i = 0; i < 4; ++i) {
      // A waiter leaves its loop at the first false, so a wait that was never answered would hang
      // the join below.
      waiters.emplace_back([&] {
        while (dispatcher.DispatchWait([&] { ++runs; })) ++successes;
      });
    }
    // Even rounds stop from outside, odd ones from inside the loop, where the queue is destroyed
    // by Run().
    if (round % 2 == 0) {
      dispatcher.Stop();
    } else {
      dispatcher.Post([&] { dispatcher.Stop(); });
    }
    for (std::thread& waiter : waiters) waiter.join();
    // A function that ran must have reported true, and one reported as dropped must not have run.
    EXPECT_EQ(runs, successes);
  }
}

TEST(Dispatcher, MayBeDestroyedByItsOwnFunction) {
  auto dispatcher = std::make_unique<Dispatcher>();
  // The destructor runs inside Run(), which goes on with its own reference to the shared Loop and
  // touches no member afterwards.
  dispatcher->Post([&] { dispatcher.reset(); });
  dispatcher->Post([] { FAIL(); });
  dispatcher->Run();
  EXPECT_EQ(dispatcher, nullptr);
}

}  // namespace
}  // namespace talvo
