// Tasks on real threads, also stopped, dropped and destroyed in every order that a host can bring about.
#include "utils/tasks/runtime.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <vector>

#include "support/event.h"
#include "utils/tasks/repeating_task.h"

namespace talvo_sdk::tasks {
namespace {

using namespace std::chrono_literals;
using support::Event;
using testing::ElementsAre;

// What a task owns. Sets the event when it is destroyed, so after the task's function has returned.
std::shared_ptr<void> sets_at_end(Event& event) {
  // A shared_ptr made from a null pointer and a deleter still calls that deleter when its last
  // copy goes, so no object is needed. The event is captured by reference and must outlive the
  // task.
  return {nullptr, [&event](void*) { event.set(); }};
}

// Ends only through the token in practice, so a test that uses it can finish only if the stop
// really arrives.
void sleep_until_stopped(const std::stop_token& stop) {
  Clock::real().sleep_for(Clock::kLongestDelay, stop);
}

TEST(Runtime, GivesItsThreadsWhatTheSettingsSay) {
  std::vector<std::string> names;
  // This name has exactly 15 characters, so the kernel's copy loses the number, while the two
  // hooks still get the full name.
  Runtime runtime({.thread_name = "LongThreadName-",
                   .stack_size = 16 << 20,
                   .on_thread_start = [&](std::string_view name) { names.emplace_back(name); },
                   .on_thread_end = [&](std::string_view name) { names.emplace_back(name); }});
  for (int round = 0; round < 2; ++round) {
    Task task = runtime.start([](const std::stop_token&) {
      // Room for the 15 characters that the kernel keeps and the final null.
      char name[16];
      pthread_getname_np(pthread_self(), name, sizeof name);
      EXPECT_STREQ(name, "LongThreadName-");

      pthread_attr_t attributes;
      std::size_t stack_size = 0;
      pthread_getattr_np(pthread_self(), &attributes);
      pthread_attr_getstacksize(&attributes, &stack_size);
      pthread_attr_destroy(&attributes);
      EXPECT_GE(stack_size, 16 << 20);

      sigset_t blocked;
      // With a null set the call changes nothing and only reads the thread's current mask.
      pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
      EXPECT_TRUE(sigismember(&blocked, SIGTERM)) << "the host's signals are for the host's threads";
      EXPECT_FALSE(sigismember(&blocked, SIGSEGV)) << "a crash would leave no report";
    });
    task.wait();
  }
  ASSERT_EQ(names.size(), 4);
  // The number counts such threads in the whole process, so only the step between the two rounds
  // is fixed. If the first name ends in 7, the second must end in 8.
  const int first = std::stoi(names[0].substr(15));
  const std::string second = "LongThreadName-" + std::to_string(first + 1);
  EXPECT_THAT(names, ElementsAre(names[0], names[0], second, second));
}

TEST(Runtime, StopsATaskByItsHandleOrWithAllOthers) {
  const std::pair<const char*, std::function<void(Runtime&, Task&)>> ways[] = {
      {"request", [](Runtime&, Task& task) { task.request_stop(); }},
      {"drop", [](Runtime&, Task& task) { const Task dropped = std::move(task); }},
      {"replace", [](Runtime& runtime, Task& task) { task = runtime.start(sleep_until_stopped); }},
      {"all", [](Runtime& runtime, Task&) { runtime.request_stop(); }},
  };
  for (const auto& [name, stop] : ways) {
    SCOPED_TRACE(name);
    // Both events are declared outside the inner block, because tasks may still set them while the
    // runtime is being destroyed.
    Event ended;
    Event detached_ended;
    {
      Runtime runtime;
      // Nobody holds a handle of this task. Except in the case "all", it ends only when the
      // runtime's destructor stops it at the end of the block.
      runtime
          .start(
              [end = sets_at_end(detached_ended)](const std::stop_token& stop) { sleep_until_stopped(stop); })
          .detach();
      Task task = runtime.start(
          [end = sets_at_end(ended)](const std::stop_token& stop) { sleep_until_stopped(stop); });
      // In the case "replace", the handle then belongs to a second sleeper, which is stopped when
      // `task` goes out of scope, just before the runtime does.
      stop(runtime, task);
      EXPECT_TRUE(ended.wait());
      // Stopping a single task must leave the shutdown token alone. The std::string makes this
      // compare the characters and not two pointers.
      EXPECT_EQ(runtime.shutdown_token().stop_requested(), name == std::string("all"));
    }
    EXPECT_TRUE(detached_ended.wait());
  }
}

TEST(Runtime, WaitLastsUntilTheTaskHoldsNothingAnyMore) {
  std::atomic<bool> destroyed = false;
  // The slow deleter leaves 20 ms between the return of the function and the end of what it owned.
  // A `wait` that returned too early would find `destroyed` still false.
  std::shared_ptr<void> slow_to_destroy(nullptr, [&](void*) {
    Clock::real().sleep_for(20ms, {});
    destroyed = true;
  });
  Event handle_set;
  Runtime runtime;
  Task task;
  // The pointer is moved in, so the task holds the only reference and the deleter runs on its
  // account.
  task = runtime.start([&, owned = std::move(slow_to_destroy)](const std::stop_token& stop) {
    // The new thread may run before the assignment to `task` is complete. Without this event it
    // could read the handle while the main thread writes it.
    EXPECT_TRUE(handle_set.wait());
    task.wait();  // returns at once: this is the task itself
    sleep_until_stopped(stop);
  });
  handle_set.set();
  task.request_stop();
  task.wait();
  EXPECT_TRUE(destroyed);
}

TEST(Runtime, OutlivesWhatItsTasksThrow) {
  std::vector<std::string> warnings;
  // The hook itself throws after noting the text. That exception must not leave the thread either,
  // as it would end the process.
  Runtime runtime({.warn = [&](std::string_view text) {
    warnings.emplace_back(text);
    throw std::logic_error("even here");
  }});
  // The warning names only the type of the exception, since its message may hold a secret.
  runtime.start([](const std::stop_token&) { throw std::out_of_range("token s3cret"); }).wait();
  runtime.start([](const std::stop_token&) { throw 1; }).wait();
  EXPECT_THAT(warnings, ElementsAre("Runtime: Unexpected exception in a task: std::out_of_range",
                                    "Runtime: Unexpected exception in a task: int"));
}

TEST(Runtime, RefusesATaskThatItCannotRun) {
  std::vector<std::string> warnings;
  Runtime stopped;
  // 1 << 50 bytes are 1 PiB, a stack that the system can't provide, so creating the thread fails.
  Runtime without_memory({.stack_size = std::size_t{1} << 50,
                          .warn = [&](std::string_view text) { warnings.emplace_back(text); }});
  stopped.request_stop();
  for (Runtime* runtime : {&stopped, &without_memory}) {
    Event destroyed;
    const Task task = runtime->start([end = sets_at_end(destroyed)](const std::stop_token&) { FAIL(); });
    EXPECT_FALSE(task);
    task.wait();
    // The event is set although the function never ran: a refused task must also let go of what it
    // captured.
    EXPECT_TRUE(destroyed.wait());
  }
  EXPECT_THAT(warnings, ElementsAre(testing::StartsWith("Runtime: No thread for a task: ")));
}

// A thread that nobody joins keeps its stack: 4 MiB of address space each.
TEST(Runtime, KeepsNothingOfThreadsThatHaveEnded) {
  // The first number in statm is the size of the whole address space, counted in pages.
  const auto address_space = [] {
    std::size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    return pages * static_cast<std::size_t>(getpagesize());
  };
  Runtime runtime;
  const auto run_tasks = [&] {
    for (int round = 0; round < 100; ++round) runtime.start([](const std::stop_token&) {}).wait();
  };
  // The first hundred tasks let one-time allocations happen, so that only lasting growth shows in
  // the second measurement.
  run_tasks();
  const std::size_t before = address_space();
  run_tasks();
  // A hundred stacks left behind would add 400 MiB. The limit of 100 MiB leaves room for noise and
  // still catches that.
  EXPECT_LT(address_space(), before + (100 << 20));
}

TEST(Runtime, EndsWhileItsTasksStartOthers) {
  for (int round = 0; round < 50; ++round) {
    std::atomic<int> running = 0;
    {
      // Declared before the runtime and so destroyed after it: the tasks copy `breed` until the
      // last of them is joined.
      std::function<void(const std::stop_token&)> breed;
      Runtime runtime;
      breed = [&](const std::stop_token& stop) {
        ++running;
        // The check and the increment are separate steps, so `running` can pass 20 a little. The
        // bound only keeps the breeding from growing without end.
        for (int child = 0; child < 2 && running < 20; ++child) runtime.start(breed).detach();
        sleep_until_stopped(stop);
        // These tasks are detached, so their tokens fire only when the runtime stops. This start
        // must therefore be refused, or each ending task would leave a new one to join.
        runtime.start(breed).detach();
        --running;
      };
      // The block ends right after this, so the destructor competes with tasks that are still
      // starting others.
      runtime.start(breed).detach();
    }
    EXPECT_EQ(running, 0);
  }
}

TEST(Runtime, ATaskMayDropItsOwnHandle) {
  Event ended;
  Event handle_set;
  Runtime runtime;
  // The task's function holds the handle and the handle holds the task. The assignment inside the
  // function breaks this circle.
  auto handle = std::make_shared<RepeatingTask>();
  *handle = RepeatingTaskBuilder{.period = 1ms}.start(
      runtime, [&, handle, end = sets_at_end(ended)](const std::stop_token& stop) {
        EXPECT_TRUE(handle_set.wait());
        *handle = RepeatingTask();
        // Dropping the handle only requests the stop. If it waited for the task, the task would
        // wait for itself here.
        EXPECT_TRUE(stop.stop_requested());
      });
  handle_set.set();
  EXPECT_TRUE(ended.wait());
}

// As when a host drops its last reference to the SDK inside a callback.
TEST(Runtime, MayBeDestroyedByOneOfItsTasks) {
  Event ended;
  Event waiter_ended;
  Event both_started;
  auto runtime = std::make_unique<Runtime>();
  const RepeatingTask task = RepeatingTaskBuilder{.period = 1ms}.start(
      *runtime, [&, end = sets_at_end(ended)](const std::stop_token&) {
        EXPECT_TRUE(both_started.wait());
        // The destructor runs on this task's own thread. It joins the waiter, which in turn waits
        // for this task, so `wait` must return once the task shuts the runtime down.
        runtime.reset();
        EXPECT_TRUE(waiter_ended.wait());
        // The runtime is gone by now, so handling this exception must not touch it.
        throw std::runtime_error("after the runtime's end");
      });
  runtime->start([&, end = sets_at_end(waiter_ended)](const std::stop_token&) { task.wait(); }).detach();
  // Set only after the last use of `runtime` on this thread, because the task resets the pointer
  // as soon as it sees the event.
  both_started.set();
  // Keeps this frame alive until the task has let go of everything, since its function refers to
  // the local variables.
  EXPECT_TRUE(ended.wait());
}

}  // namespace
}  // namespace talvo_sdk::tasks
