// Both timers in one: a function that waits in the dispatcher and can be taken back.
#include "common/timers.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

namespace talvo {

// The dispatcher owns the function that waits, so that it goes with the loop; the timer only knows which one
// is its latest. Taking a function back leaves an empty one in the dispatcher's hands.
struct Timer::State : std::enable_shared_from_this<State> {
  using Function = Dispatcher::Function;
  using Waiting = std::shared_ptr<Function>;

  State(Dispatcher& dispatcher, Repeat repeat) : dispatcher(dispatcher), repeat(repeat) {}

  void Replace(const Waiting& next);
  void Arm(const Waiting& waiting, std::chrono::milliseconds delay);
  void Fire(const Waiting& waiting, std::chrono::milliseconds delay);
  Function Begin(const Waiting& waiting);
  bool PutBack(const Waiting& waiting, Function& function);
  void End();

  Dispatcher& dispatcher;
  const Repeat repeat;
  std::mutex mutex;  // guards what follows and the function that `latest` points to; not held while it runs
  std::weak_ptr<Function> latest;
  std::thread::id runner;        // the thread that runs a function now
  std::condition_variable idle;  // `runner` is nobody again
};

Timer::Timer(Dispatcher& dispatcher, Repeat repeat) : state_(std::make_shared<State>(dispatcher, repeat)) {}

Timer::~Timer() {
  Cancel();
  const std::thread::id nobody, self = std::this_thread::get_id();
  std::unique_lock lock(state_->mutex);
  state_->idle.wait(lock, [&] { return state_->runner == nobody || state_->runner == self; });
}

void Timer::Start(Dispatcher::Function function, std::chrono::milliseconds delay) {
  const auto waiting = std::make_shared<Dispatcher::Function>(std::move(function));
  state_->Replace(waiting);
  state_->Arm(waiting, delay);
}

void Timer::Cancel() {
  state_->Replace(nullptr);
}

void Timer::State::Replace(const Waiting& next) {
  Function dropped;  // outlives the lock: what it holds may call the timer when it goes
  std::scoped_lock lock(mutex);
  if (const Waiting last = latest.lock()) dropped.swap(*last);
  latest = next;
}

void Timer::State::Arm(const Waiting& waiting, std::chrono::milliseconds delay) {
  dispatcher.DispatchAfter(delay,
                           [self = shared_from_this(), waiting, delay] { self->Fire(waiting, delay); });
}

void Timer::State::Fire(const Waiting& waiting, std::chrono::milliseconds delay) {
  Function function = Begin(waiting);
  if (!function) return;
  dispatcher.Dispatch(function);  // on the loop's own thread: runs it here, and logs what it throws
  const bool again = repeat == Repeat::kYes && PutBack(waiting, function);
  function = nullptr;
  End();
  if (again) Arm(waiting, delay);
}

Dispatcher::Function Timer::State::Begin(const Waiting& waiting) {
  std::scoped_lock lock(mutex);
  if (*waiting) runner = std::this_thread::get_id();
  return std::exchange(*waiting, nullptr);
}

// False when the function was cancelled or replaced while it ran.
bool Timer::State::PutBack(const Waiting& waiting, Function& function) {
  std::scoped_lock lock(mutex);
  if (latest.lock() != waiting) return false;
  waiting->swap(function);
  return true;
}

void Timer::State::End() {
  std::scoped_lock lock(mutex);
  runner = std::thread::id();
  idle.notify_all();
}

}  // namespace talvo
