// The thread of a stage: it takes one step after the other as long as there is work, and then sleeps until it
// is woken.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>

#include "common/threads.h"
#include "samples/semaphore.h"

namespace talvo::pipeline {

class Worker {
 public:
  // `step` tells whether it found work. What it throws is logged, and the worker goes on.
  Worker(std::string thread_name, std::function<bool()> step);
  ~Worker() { Stop(); }
  Worker(const Worker&) = delete;
  Worker& operator=(const Worker&) = delete;

  // These two from one thread at a time. No step begins once `abandoned` is requested; Stop() waits for the
  // one that is running.
  void Start(const std::stop_token& abandoned);
  void Stop();

  // After new work has been put where `step` finds it. Takes no lock, so an audio thread may call it.
  void Wake() { wake_.Post(); }

  // For a step that has waited, and may no longer be wanted.
  bool IsAbandoned() const { return abandoned_.stop_requested(); }

 private:
  void WorkerLoop();
  bool TakeStep();

  const std::string thread_name_;
  const std::function<bool()> step_;
  Semaphore wake_;
  std::atomic<bool> running_ = false;
  std::stop_token abandoned_;  // set while there is no thread
  std::optional<Thread> thread_;
};

}  // namespace talvo::pipeline
