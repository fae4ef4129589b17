// The loop of a stage's thread.
#include "pipeline/graph/worker.h"

#include <exception>
#include <utility>

#include "common/log.h"

namespace talvo::pipeline {

Worker::Worker(std::string thread_name, std::function<bool()> step)
    : thread_name_(std::move(thread_name)), step_(std::move(step)) {}

void Worker::Start(const std::stop_token& abandoned) {
  if (thread_) return;
  running_ = true;
  abandoned_ = abandoned;
  thread_.emplace(thread_name_, [this] { WorkerLoop(); });
}

void Worker::Stop() {
  running_ = false;
  Wake();
  thread_.reset();
}

void Worker::WorkerLoop() {
  // Or, on a machine with no idle core, a model would run in the middle of the audio thread's call.
  WakeWithoutPreempting(std::this_thread::get_id());
  while (running_ && !IsAbandoned()) {
    if (!TakeStep()) wake_.Wait();
  }
}

// A step that throws has used up its piece of work, and there may be more behind it.
bool Worker::TakeStep() {
  try {
    return step_();
  } catch (const std::exception& error) {
    Log().error("Worker::WorkerLoop: {} lost a frame: {}", thread_name_, error.what());
  } catch (...) {
    Log().error("Worker::WorkerLoop: {} lost a frame", thread_name_);
  }
  return true;
}

}  // namespace talvo::pipeline
