// The time, and every wait that lasts longer than a moment.
//
// Code that waits takes its clock from the runtime (runtime.h) and never from <chrono>, so that a test can
// let a day pass at once: it hands in a ManualClock (tests/support/manual_clock.h).
//
//   if (!clock.sleep_for(15s, stop)) return;  // stopped: end without further effect
//
// Intervals are measured on the steady time, which no one can set. The wall time is for what people and
// servers read: dates in names of files, lifetimes of tokens.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>

namespace talvo_sdk::tasks {

class Clock {
 public:
  using Time = std::chrono::steady_clock::time_point;
  using WallTime = std::chrono::system_clock::time_point;

  // The longest delay there is: a hundred years. Longer ones, which a server may send, would overflow the
  // time.
  static constexpr std::chrono::milliseconds kLongestDelay = std::chrono::hours(100 * 365 * 24);

  // The clock of the machine.
  static Clock& real();

  virtual ~Clock() = default;

  virtual Time now() const = 0;
  virtual WallTime wall_now() const = 0;

  // The moment `delay` from now. A negative delay counts as none, one above kLongestDelay as that.
  Time after(std::chrono::milliseconds delay) const;

  // Sleeps until the time has come. False when `stop` has fired, even if the time has come too.
  bool sleep_until(Time deadline, const std::stop_token& stop);
  bool sleep_for(std::chrono::milliseconds delay, const std::stop_token& stop);

  // Waits until `condition` holds, the deadline has passed or `stop` fires, and returns whether the condition
  // holds. Works like `changed.wait_until(lock, stop, deadline, condition)`: whoever changes what the
  // condition reads does so under the same mutex and then notifies `changed`. A wait without a deadline needs
  // no clock: `changed.wait(lock, stop, condition)`.
  virtual bool wait_until(std::condition_variable_any& changed, std::unique_lock<std::mutex>& lock,
                          const std::stop_token& stop, Time deadline,
                          const std::function<bool()>& condition) = 0;

 private:
  // What all sleepers wait for. Making it takes memory, which a sleep mustn't need: a heartbeat would end.
  std::condition_variable_any never_;
};

}  // namespace talvo_sdk::tasks
