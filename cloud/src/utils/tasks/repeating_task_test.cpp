// The schedule of repeating tasks, on a clock that the test moves.
#include "utils/tasks/repeating_task.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "support/manual_clock.h"

namespace talvo_sdk::tasks {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Drives repeating tasks with a manual clock and checks when they run, how they catch up and what
// they warn of. The tests wait until the task sleeps before they move the clock, which also
// ensures that the runs due so far are over. The runtime is declared last and so destroyed first,
// while the clock and the warnings that its threads use still exist.
class RepeatingTaskTest : public testing::Test {
 protected:
  std::chrono::milliseconds since_start() const {
    return std::chrono::duration_cast<std::chrono::milliseconds>(clock_.now() - start_);
  }

  support::ManualClock clock_;
  const Clock::Time start_ = clock_.now();
  std::vector<std::string> warnings_;
  Runtime runtime_{
      {.warn = [this](std::string_view text) { warnings_.emplace_back(text); }, .clock = clock_}};
};

TEST_F(RepeatingTaskTest, RunsAtWholePeriodsAndCatchesUpAfterALongRun) {
  for (const bool delay : {false, true}) {
    std::vector<std::chrono::milliseconds> runs;
    // The clock isn't reset between the two passes, so times are counted from the start of each.
    const auto from = since_start();
    RepeatingTask task = RepeatingTaskBuilder{.period = 1s, .delay_first_run = delay}.start(
        runtime_, [&](const std::stop_token&) {
          runs.push_back(since_start() - from);
          // Moving the clock within the first run makes it last 2.5 periods. The runs due at 1 s
          // and 2 s after it then follow at once, both at 2.5 s, and the next is due at 3 s, hence
          // the sleep of 500 ms below.
          if (runs.size() == 1) clock_.advance(2500ms);
        });
    if (delay) {
      ASSERT_TRUE(clock_.await_sleeper(1s));
      EXPECT_TRUE(runs.empty());
      clock_.advance(1s);
    }
    ASSERT_TRUE(clock_.await_sleeper(500ms));
    clock_.advance(500ms);
    ASSERT_TRUE(clock_.await_sleeper(1s));
    task.request_stop();
    task.wait();
    // Ten more periods pass after the stop, and none may add a run.
    clock_.advance(10s);
    const auto first = delay ? 1000ms : 0ms;
    EXPECT_THAT(runs, ElementsAre(first, first + 2500ms, first + 2500ms, first + 3000ms));
  }
}

TEST_F(RepeatingTaskTest, SurvivesAFailedRunAndAPeriodOfZero) {
  int runs = 0;
  RepeatingTask task = RepeatingTaskBuilder{.period = 0s}.start(runtime_, [&](const std::stop_token&) {
    // The warning expected below names only the exception's type, so this text must not appear in
    // it.
    if (++runs == 1) throw std::runtime_error("the token is s3cret");
  });
  // A sleeper here shows that the loop has outlived the exception, and that the period of zero has
  // become one second.
  ASSERT_TRUE(clock_.await_sleeper(1s));
  clock_.advance(1s);
  ASSERT_TRUE(clock_.await_sleeper(1s));
  task.request_stop();
  // Waiting for the end of the task makes it sound to read `runs` and the warnings, which its
  // thread has written.
  task.wait();
  EXPECT_EQ(runs, 2);
  EXPECT_THAT(warnings_, ElementsAre("RepeatingTask: Period of 0 ms is not above zero, using 1 s",
                                     "Runtime: Unexpected exception in a task: std::runtime_error"));
}

}  // namespace
}  // namespace talvo_sdk::tasks
