// The threads of the cloud half.
//
// A Runtime owns every thread that works on accounts, storage and telemetry. Each piece of work is a task: a
// function on a thread of its own, which may block and which ends soon after its stop token fires.
//
//   Task check = runtime.start([&runtime, service](const std::stop_token& stop) {
//     while (!service->fetch(stop) && runtime.clock().sleep_for(15s, stop)) {
//     }
//   });
//
// Stopping a task is a request: it returns at once, and the function sees it at its next look at the token.
// `wait` returns when the function has returned. It has no time-out: a task that heeds its token ends soon.
// So never wait while holding a lock that the task may take, nor for a task that waits for you. A handle that
// others can reach is taken out of its place first:
//
//   Task old;
//   {
//     std::lock_guard lock(mutex_);
//     old = std::move(heartbeat_);
//   }
//   old.request_stop();
//   old.wait();
//
// Work that must not be cut off by the stop of its own task (a renewal that the server has already counted,
// say) hands `runtime.shutdown_token()` on in place of its own token: that one fires only when the whole
// runtime stops.
//
// Whatever starts tasks takes the Runtime& as its first constructor argument.
//
// For work that is due again and again see repeating_task.h.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>

#include "utils/tasks/clock.h"

namespace talvo_sdk::tasks {

// The handle of a task. Dropping it, or assigning another to it, requests the stop of its task and returns at
// once. It may outlive the runtime. Like any value it needs a lock when several threads change it.
class Task {
 public:
  Task() = default;
  Task(Task&&) noexcept = default;
  Task& operator=(Task other) noexcept;
  ~Task();

  // Whether this is the handle of a task, be it running or over. False for one that was refused, see
  // Runtime::start.
  explicit operator bool() const { return state_ != nullptr; }

  // Requests the stop. What the task has registered as std::stop_callback runs inside this call, so such
  // callbacks are short and take no lock that a caller may hold.
  void request_stop();

  // Waits until the function has returned and all that it owned is destroyed. Returns at once on the task's
  // own thread, and when the task itself shuts the runtime down, which waits for everyone else.
  void wait() const;

  // Lets the task run on without a handle. The runtime still stops and joins it in the end.
  void detach();

 private:
  friend class Runtime;
  struct State;
  explicit Task(std::shared_ptr<State> state) : state_(std::move(state)) {}

  std::shared_ptr<State> state_;
};

// The functions are called on many threads at once.
struct RuntimeSettings {
  // The name of each thread. When it ends in "-", a number follows that counts such threads of the process.
  // The kernel keeps the first 15 characters.
  std::string thread_name = "TalvoSdkThread-";
  std::size_t stack_size = std::size_t{4} << 20;
  // Called first and last on each thread, with its name.
  std::function<void(std::string_view thread)> on_thread_start;
  std::function<void(std::string_view thread)> on_thread_end;
  // Takes the texts of warnings.
  std::function<void(std::string_view text)> warn;
  // Outlives all tasks.
  Clock& clock = Clock::real();
};

class Runtime {
 public:
  // Starts no thread; the first task does.
  explicit Runtime(RuntimeSettings settings = {});

  // Shuts down, see there. When a task drops the last reference to the runtime, the destructor runs on a
  // thread that can't be joined: all others are, and this one ends by itself when its function returns.
  ~Runtime();

  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  // Runs the function on a new thread. An exception that leaves it ends only the task, with a warning.
  // The task is refused once the runtime's stop has been requested, and when the system has no thread left
  // (with a warning). The function is then destroyed without having run, and the handle is false.
  [[nodiscard("dropping the handle stops the task: keep it or detach() it")]] Task start(
      std::function<void(const std::stop_token&)> function);

  // Requests the stop of all tasks at once, for good, and returns at once.
  void request_stop();

  // Fires on `request_stop` of the runtime and not before.
  std::stop_token shutdown_token() const;

  // Requests the stop and joins all threads (but the calling one, should it be one of them). Whoever owns
  // both the runtime and what its tasks use calls this before destroying either.
  void shut_down();

  Clock& clock() const;

  void warn(std::string_view text) const;

  // Runs one step of a longer task. An exception that leaves the step becomes a warning, and the task can go
  // on.
  void guard(const std::function<void()>& step) const;

 private:
  friend class Task;
  struct Thread;
  struct Threads;
  std::shared_ptr<Threads> threads_;
};

}  // namespace talvo_sdk::tasks
