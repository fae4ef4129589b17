// The thread of one telemetry service. It runs a pass over the stored events when it starts, when it is woken,
// and otherwise every ten seconds.
//
// A running worker owes a pass from its start, and from each `wake`, until a pass that began later has ended.
// That is what the end of the SDK waits for.
//
// Any thread may wake it. The other operations are for one thread at a time, and never for the worker's own.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>

#include "telemetry/service/delivery.h"
#include "telemetry/service/pass_stop.h"

namespace talvo_sdk::telemetry {

class Worker {
 public:
  // False when it could not begin, because somebody else is at work on the same rows.
  using Pass = std::function<bool(const PassStop&)>;

  Worker(Delivery& delivery, Pass pass);
  ~Worker() { stop(); }

  // False when there is no thread for it.
  bool start();
  bool is_started() const { return static_cast<bool>(task_); }

  // However often it is called during a pass, one more follows.
  void wake();

  // Waits until no pass is owed, but not beyond the deadline or the beginning of the SDK's end.
  void await_pass(tasks::Clock::Time deadline);

  // Waits for the pass that is owed. After half of the time it takes no further event, so that the reply to its last
  // request still comes before the deadline. The beginning of the SDK's end ends this, too.
  void finish(tasks::Clock::Time deadline);

  // Stops the pass, cuts off its request and waits for the thread.
  void stop();

 private:
  void run(const PassStop& stop);
  void run_pass(const PassStop& stop);
  void rest(const std::stop_token& stop);
  void set_running(bool running);
  void set_owing(bool owing);

  Delivery& delivery_;
  const Pass pass_;

  std::mutex mutex_;  // guards the flags
  std::condition_variable_any changed_;
  bool running_ = false;
  bool woken_ = false;  // since the last pass began
  bool owing_ = false;

  tasks::Task task_;  // its stop lets the request under way end
  std::stop_source cut_off_;
};

}  // namespace talvo_sdk::telemetry
