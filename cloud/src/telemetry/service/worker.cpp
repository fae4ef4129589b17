// The worker's loop, and its account of what it owes.
#include "telemetry/service/worker.h"

#include <chrono>
#include <utility>

#include "telemetry/service/log.h"

namespace talvo_sdk::telemetry {
namespace {

// How soon events that failed are tried again when no new one comes.
constexpr std::chrono::seconds kRest{10};
// Short enough for several looks while the SDK ends.
constexpr std::chrono::milliseconds kNextLookAtTakenRows{100};

}  // namespace

Worker::Worker(Delivery& delivery, Pass pass) : delivery_(delivery), pass_(std::move(pass)) {}

// The thread begins by taking the lock, so it can't end before it has been counted.
bool Worker::start() {
  const std::lock_guard lock(mutex_);
  cut_off_ = std::stop_source();
  task_ = delivery_.runtime_.start([this, cut_off = cut_off_](const std::stop_token& stop) mutable {
    const std::stop_callback by_end(delivery_.runtime_.shutdown_token(), [&] { cut_off.request_stop(); });
    run({stop, cut_off.get_token()});
  });
  set_running(is_started());
  return is_started();
}

void Worker::wake() {
  const std::lock_guard lock(mutex_);
  woken_ = true;
  set_owing(running_);
}

void Worker::await_pass(tasks::Clock::Time deadline) {
  std::unique_lock lock(mutex_);
  delivery_.clock().wait_until(changed_, lock, delivery_.ending_token(), deadline,
                               [this] { return !owing_; });
}

void Worker::finish(tasks::Clock::Time deadline) {
  tasks::Clock& clock = delivery_.clock();
  const tasks::Clock::Time now = clock.now();
  await_pass(now + (deadline - now) / 2);
  if (delivery_.is_ending()) return;
  task_.request_stop();
  std::unique_lock lock(mutex_);
  clock.wait_until(changed_, lock, delivery_.ending_token(), deadline, [this] { return !running_; });
}

void Worker::stop() {
  task_.request_stop();
  cut_off_.request_stop();
  task_.wait();
  task_ = {};
}

void Worker::run(const PassStop& stop) {
  while (!stop.next_event.stop_requested()) {
    delivery_.runtime_.guard([this, &stop] { run_pass(stop); });
    rest(stop.next_event);
  }
  const std::lock_guard lock(mutex_);
  set_running(false);
}

void Worker::run_pass(const PassStop& stop) {
  do {
    {
      const std::lock_guard lock(mutex_);
      woken_ = false;
    }
    if (pass_(stop)) return;
  } while (delivery_.clock().sleep_for(kNextLookAtTakenRows, stop.next_event));
}

void Worker::rest(const std::stop_token& stop) {
  tasks::Clock& clock = delivery_.clock();
  const tasks::Clock::Time next_pass = clock.after(kRest);
  std::unique_lock lock(mutex_);
  set_owing(woken_);
  if (clock.wait_until(changed_, lock, stop, next_pass, [this] { return woken_; })) {
    log.debug("Background worker woken up by event notification");
  }
}

// These two with the mutex held.
void Worker::set_running(bool running) {
  running_ = running;
  set_owing(running);
}

void Worker::set_owing(bool owing) {
  if (std::exchange(owing_, owing) != owing) delivery_.count_owing_workers(owing ? 1 : -1);
  changed_.notify_all();
}

}  // namespace talvo_sdk::telemetry
