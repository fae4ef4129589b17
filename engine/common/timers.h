// Timers on a dispatcher's loop: a Debouncer runs a function once, when a while has passed without another
// Invoke(); a RecurringTimer runs it again and again.
//
// Any thread may call and destroy them, their own function too. When the destructor returns, the function
// isn't running and won't run any more, so it may use whatever is destroyed after the timer. For that the
// destructor waits for a function that is running on the loop's thread: the caller must hold no lock that
// the function takes.
#pragma once

#include <chrono>
#include <memory>
#include <utility>

#include "common/dispatcher.h"

namespace talvo {

class Timer {
 public:
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;
  // Forgets the function. One that is running is not waited for, but won't run again.
  void Cancel();

 protected:
  enum class Repeat { kNo, kYes };

  // The dispatcher may be destroyed before the timer, but not before the last call of the timer's functions.
  Timer(Dispatcher& dispatcher, Repeat repeat);
  ~Timer();
  void Start(Dispatcher::Function function, std::chrono::milliseconds delay);

 private:
  struct State;
  std::shared_ptr<State> state_;
};

class Debouncer : public Timer {
 public:
  explicit Debouncer(Dispatcher& dispatcher) : Timer(dispatcher, Repeat::kNo) {}
  // Runs the function after the delay, in place of one that still waits.
  void Invoke(Dispatcher::Function function, std::chrono::milliseconds delay) {
    Start(std::move(function), delay);
  }
};

class RecurringTimer : public Timer {
 public:
  explicit RecurringTimer(Dispatcher& dispatcher) : Timer(dispatcher, Repeat::kYes) {}
  // Runs the function one period from now, and again one period after each run has ended, also after one
  // that threw. Takes the place of an earlier function.
  void Invoke(Dispatcher::Function function, std::chrono::milliseconds period) {
    Start(std::move(function), period);
  }
};

}  // namespace talvo
