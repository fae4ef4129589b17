// A clock that stands still until a test moves it.
//
//   ManualClock clock;
//   Runtime runtime({.clock = clock});
//   ...
//   ASSERT_TRUE(clock.await_sleeper(15s));  // the task has failed once and waits for its next try
//   clock.advance(15s);                     // wakes it
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <stop_token>
#include <utility>
#include <vector>

#include "utils/tasks/clock.h"

namespace support {

class ManualClock final : public talvo_sdk::tasks::Clock {
 public:
  Time now() const override {
    const std::lock_guard lock(mutex_);
    return now_;
  }

  WallTime wall_now() const override {
    const std::lock_guard lock(mutex_);
    return wall_;
  }

  // Moves both times on and wakes everyone whose deadline has come.
  void advance(std::chrono::milliseconds by) {
    std::vector<std::stop_source> due;
    {
      const std::lock_guard lock(mutex_);
      now_ += by;
      wall_ += by;
      for (const Sleeper& sleeper : sleepers_) {
        if (sleeper.deadline <= now_) due.push_back(sleeper.wake);
      }
    }
    for (std::stop_source& wake : due) wake.request_stop();
  }

  // Sets the wall time alone, as the machine's owner or its time service may at any moment.
  void set_wall(WallTime wall) {
    const std::lock_guard lock(mutex_);
    wall_ = wall;
  }

  // Blocks until some thread waits for the moment that is `delay` from now. False when none does for half a
  // real minute.
  bool await_sleeper(std::chrono::milliseconds delay) {
    std::unique_lock lock(mutex_);
    return new_sleeper_.wait_for(lock, std::chrono::seconds(30), [&] {
      return std::ranges::count(sleepers_, now_ + delay, &Sleeper::deadline) > 0;
    });
  }

  // The deadline reaches the waiting thread as a stop request, like the caller's own stop.
  bool wait_until(std::condition_variable_any& changed, std::unique_lock<std::mutex>& lock,
                  const std::stop_token& stop, Time deadline,
                  const std::function<bool()>& condition) override {
    std::stop_source wake;
    const std::stop_callback stopped(stop, [&wake] { wake.request_stop(); });
    const auto sleeper = add({deadline, wake});
    const bool holds = changed.wait(lock, wake.get_token(), condition);
    remove(sleeper);
    return holds;
  }

 private:
  struct Sleeper {
    Time deadline;
    std::stop_source wake;
  };

  std::list<Sleeper>::iterator add(Sleeper sleeper) {
    const std::lock_guard lock(mutex_);
    if (sleeper.deadline <= now_) sleeper.wake.request_stop();
    new_sleeper_.notify_all();
    return sleepers_.insert(sleepers_.end(), std::move(sleeper));
  }

  void remove(std::list<Sleeper>::iterator sleeper) {
    const std::lock_guard lock(mutex_);
    sleepers_.erase(sleeper);
  }

  mutable std::mutex mutex_;
  std::condition_variable new_sleeper_;
  std::list<Sleeper> sleepers_;
  Time now_{std::chrono::hours(1)};
  WallTime wall_{std::chrono::sys_days(std::chrono::year(2025) / 6 / 15)};
};

}  // namespace support
