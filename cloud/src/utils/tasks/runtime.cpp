// Threads that start with a task, end with it, and are joined by the next one to end.
#include "utils/tasks/runtime.h"

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <system_error>
#include <utility>

#include "thread/thread.h"
#include "utils/tasks/exception_type.h"

namespace talvo_sdk::tasks {

struct Task::State {
  void finish() {
    const std::lock_guard lock(mutex);
    over = true;
    changed.notify_all();
  }

  std::stop_source stop;
  std::mutex mutex;
  std::condition_variable changed;
  bool over = false;
};

// What a runtime shares with its threads, since one of them may outlive it.
//
// A thread that ends leaves itself in `ended` and joins the one that it finds there. So at most one waits to
// be joined at any time, however many there have been, and whoever joins the last one has joined all.
struct Runtime::Threads {
  explicit Threads(RuntimeSettings settings) : settings(std::move(settings)) {}

  void warn(std::string_view text, std::string_view detail = "") const noexcept;
  void guard(const std::function<void()>& step) const;
  void leave();

  const RuntimeSettings settings;
  std::stop_source stop;

  std::mutex mutex;
  std::condition_variable changed;
  int running = 0;
  std::optional<pthread_t> ended;
  bool orphaned = false;  // the runtime is gone: a thread that still runs has nobody to join it
};

// One thread and its work.
struct Runtime::Thread {
  static thread_local const Thread* current;  // null on threads that are none of ours

  void run();

  std::string name;
  std::function<void(const std::stop_token&)> function;
  std::shared_ptr<Task::State> task;
  std::shared_ptr<Threads> threads;
};

thread_local const Runtime::Thread* Runtime::Thread::current = nullptr;

namespace {

std::string next_name(const std::string& name) {
  static std::atomic<std::uint64_t> counter = 0;
  return name.ends_with('-') ? name + std::to_string(counter++) : name;
}

}  // namespace

Task& Task::operator=(Task other) noexcept {
  std::swap(state_, other.state_);
  return *this;
}

Task::~Task() {
  request_stop();
}

void Task::request_stop() {
  if (state_) state_->stop.request_stop();
}

void Task::wait() const {
  const Runtime::Thread* const current = Runtime::Thread::current;
  if (!state_ || (current && current->task == state_)) return;
  std::unique_lock lock(state_->mutex);
  state_->changed.wait(lock, [this] { return state_->over; });
}

void Task::detach() {
  state_.reset();
}

void Runtime::Threads::warn(std::string_view text, std::string_view detail) const noexcept {
  try {
    if (settings.warn) settings.warn(std::string(text).append(detail));
  } catch (...) {
    // Nobody is left to tell.
  }
}

void Runtime::Threads::guard(const std::function<void()>& step) const {
  try {
    step();
  } catch (...) {
    warn("Runtime: Unexpected exception in a task: ", current_exception_type());
  }
}

void Runtime::Threads::leave() {
  std::optional<pthread_t> before;
  {
    const std::lock_guard lock(mutex);
    if (orphaned) {
      pthread_detach(pthread_self());
    } else {
      before = std::exchange(ended, pthread_self());
    }
    --running;
    changed.notify_all();
  }
  if (before) pthread_join(*before, nullptr);
}

void Runtime::Thread::run() {
  current = this;

  const RuntimeSettings& settings = threads->settings;
  if (settings.on_thread_start) threads->guard([&] { settings.on_thread_start(name); });
  {
    const std::stop_callback shutdown(threads->stop.get_token(), [this] { task->stop.request_stop(); });
    threads->guard([this] { function(task->stop.get_token()); });
    function = nullptr;  // what it owns goes before anyone hears that the task is over
  }
  if (settings.on_thread_end) threads->guard([&] { settings.on_thread_end(name); });
  task->finish();
  threads->leave();
}

Runtime::Runtime(RuntimeSettings settings) : threads_(std::make_shared<Threads>(std::move(settings))) {}

Runtime::~Runtime() {
  shut_down();
  const std::lock_guard lock(threads_->mutex);
  threads_->orphaned = true;
}

Task Runtime::start(std::function<void(const std::stop_token&)> function) {
  auto task = std::make_shared<Task::State>();
  const auto thread = std::make_shared<Thread>(Thread{{}, std::move(function), task, threads_});
  std::unique_lock lock(threads_->mutex);
  if (threads_->stop.stop_requested()) return {};
  thread->name = next_name(threads_->settings.thread_name);
  try {
    talvo::platform::StartThread(
        thread->name, [thread] { thread->run(); }, threads_->settings.stack_size);
  } catch (const std::system_error& error) {
    lock.unlock();
    threads_->warn("Runtime: No thread for a task: ", error.code().message());
    return {};
  }
  ++threads_->running;
  return Task(std::move(task));
}

void Runtime::request_stop() {
  threads_->stop.request_stop();
}

std::stop_token Runtime::shutdown_token() const {
  return threads_->stop.get_token();
}

void Runtime::shut_down() {
  request_stop();
  const bool inside = Thread::current && Thread::current->threads == threads_;
  if (inside) Thread::current->task->finish();  // those that this thread waits for may be waiting for it
  std::optional<pthread_t> last;
  {
    std::unique_lock lock(threads_->mutex);
    threads_->changed.wait(lock, [&] { return threads_->running == (inside ? 1 : 0); });
    last = std::exchange(threads_->ended, std::nullopt);
  }
  if (last) pthread_join(*last, nullptr);
}

Clock& Runtime::clock() const {
  return threads_->settings.clock;
}

void Runtime::warn(std::string_view text) const {
  threads_->warn(text);
}

void Runtime::guard(const std::function<void()>& step) const {
  const std::shared_ptr<Threads> threads = threads_;  // the step may destroy this object
  threads->guard(step);
}

}  // namespace talvo_sdk::tasks
