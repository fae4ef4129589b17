// Usage on its way in, and when the periodic reports and the workers run.
#include "endpoint/manager/log.h"
#include "endpoint/manager/state_manager.h"
#include "telemetry/service/delivery.h"

namespace talvo_sdk::endpoint {

// The lock keeps a logout from coming between the look at the flag and the batch.
Result StateManager::handle_raw_usage_event(std::string_view report) {
  const auto batch = parse_raw_usage(report);
  if (!batch) return fail(batch.error());
  const std::lock_guard lock(inner_mutex_);
  if (inner_.state.logged_in_status) {
    raw_metrics_provider_.add_raw_usage(*batch);
  } else {
    log.debug("Dropping raw usage event received while logged out");
    raw_metrics_provider_.skip_raw_usage(*batch);
  }
  return {};
}

// ---- Periodic reports

// With `flow_` held.
void StateManager::start_reporting() {
  if (screen_locked_ || !get_logged_in_status()) return;
  metrics_counter_.start();
  raw_reporter_.start();
}

// Without `flow_`.
void StateManager::stop_raw_reporter() {
  raw_reporter_.stop(true);
}

void StateManager::handle_screen_lock(bool locked) {
  std::unique_lock flow(flow_);
  screen_locked_ = locked;
  if (!locked) {
    start_reporting();
    return log.info("Screen unlock - counter started (logged_in: {})", get_logged_in_status());
  }
  metrics_counter_.stop();
  flow.unlock();

  if (const Result sent = metrics_counter_.send_metrics_event_and_reset(); !sent) {
    log.error("Failed to send metrics on screen lock: {}", sent.error().debug());
  }
  stop_raw_reporter();
  log.info("Screen lock - metrics flushed and counter stopped");
}

void StateManager::set_counter_interval(std::chrono::seconds interval) {
  const std::lock_guard flow(flow_);
  metrics_counter_.set_interval(interval);
  raw_reporter_.set_interval(interval);
}

void StateManager::set_call_metrics_interval(std::chrono::seconds interval) {
  call_manager_.set_interval(interval);
}

// ---- Workers. Those of usage and of call counters are never stopped.

void StateManager::stop_background_workers() {
  {
    const std::lock_guard flow(flow_);
    metrics_counter_.stop();
    call_manager_.stop();
  }
  stop_raw_reporter();
  const tasks::Clock::Time deadline = clock_.after(telemetry::kLongestDelivery);
  telemetry_.stop_background_worker(deadline);
  metrics_counter_.stop_telemetry_worker(deadline);
  transcript_service_.stop_background_worker(deadline);
  log.info("Background workers stopped for shutdown");
}

void StateManager::restart_background_workers() {
  const std::lock_guard flow(flow_);
  telemetry_.restart_background_worker();
  metrics_counter_.restart_telemetry_worker();
  transcript_service_.restart_background_worker();
  log.info("Background workers restarted");
}

}  // namespace talvo_sdk::endpoint
