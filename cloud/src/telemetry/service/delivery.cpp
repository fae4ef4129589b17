// The wait for the last deliveries.
#include "telemetry/service/delivery.h"

#include <utility>

namespace talvo_sdk::telemetry {

Delivery::Delivery(services::ServiceTable services, tasks::RuntimeSettings settings)
    : services_(std::move(services)), runtime_(std::move(settings)) {}

void Delivery::note_storing_in_memory() {
  const std::lock_guard lock(mutex_);
  last_storing_in_memory_ = clock().now();
}

tasks::Clock::Time Delivery::last_storing_in_memory() const {
  const std::lock_guard lock(mutex_);
  return last_storing_in_memory_;
}

void Delivery::await_workers(tasks::Clock::Time deadline) {
  std::unique_lock lock(mutex_);
  clock().wait_until(changed_, lock, {}, deadline, [this] { return owing_workers_ == 0; });
}

void Delivery::finish(tasks::Clock::Time deadline) {
  begin_end();
  await_workers(deadline);
  runtime_.request_stop();
  stop_storing();  // a worker may be waiting for the database
  runtime_.shut_down();
}

void Delivery::count_owing_workers(int change) {
  const std::lock_guard lock(mutex_);
  owing_workers_ += change;
  changed_.notify_all();
}

}  // namespace talvo_sdk::telemetry
