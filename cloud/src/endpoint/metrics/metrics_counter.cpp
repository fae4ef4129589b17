// Each report closes the window first and is sent afterwards, so a slow store costs no seconds, and no two
// reports hold the same ones.
#include "endpoint/metrics/metrics_counter.h"

#include <utility>

#include <fmt/format.h>

#include "endpoint/records/events.h"
#include "utils/log/log.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

using time_utils::current_timestamp;
using types::enums::TelemetryEventType;

const logging::Logger log("talvo_sdk::endpoint", "MetricsCounter");

}  // namespace

MetricsCounter::MetricsCounter(const ProducerSetup& setup, std::shared_ptr<const TokenSlot> token)
    : runtime_(setup.runtime),
      channel_(setup, std::move(token),
               {.path = "/api/v1/events/counter",
                .table_name = "endpoint_metrics_events",
                .client_name = "metrics_counter"}) {}

MetricsCounter::~MetricsCounter() {
  stop();
}

void MetricsCounter::set_group_settings(const GroupSettings& settings) {
  {
    const std::lock_guard lock(mutex_);
    group_settings_ = settings;
  }
  if (!channel_.is_initialized()) {
    if (const auto ready = channel_.ensure_initialized()) {
      log.info("Telemetry service initialized successfully");
    } else {
      log.error("Failed to initialize telemetry service: {}", ready.error().text());
    }
  }
  log.debug("Updated group settings");
}

void MetricsCounter::update_latest_state(const StateUpdate& update) {
  const std::lock_guard lock(mutex_);
  const std::uint64_t now = current_timestamp(runtime_.clock());
  window_.add(update, now);
  log.trace("Added state update with timestamp {}", now);
}

// ---- The periodic task

void MetricsCounter::start() {
  if (task_) return log.warn("Repeating task already running");
  {
    const std::lock_guard lock(mutex_);
    window_.move_start(current_timestamp(runtime_.clock()));
  }
  start_task();
}

void MetricsCounter::start_task() {
  task_ = tasks::RepeatingTaskBuilder{.period = interval_}.start(
      runtime_, [this](const std::stop_token&) { periodic_send_task(); });
  if (task_) log.info("Started repeating task with interval {} seconds", interval_.count());
}

void MetricsCounter::stop() {
  if (!task_) return;
  task_.request_stop();
  task_.wait();
  task_ = {};
  log.info("Stopped repeating task");
}

void MetricsCounter::set_interval(std::chrono::seconds interval) {
  if (interval == interval_) return log.debug("Interval unchanged at {} seconds", interval.count());
  interval_ = interval;
  if (task_) {
    stop();
    if (const Result sent = report(false); !sent) {
      log.error("Failed to send metrics before interval change: {}", sent.error().debug());
    }
    start_task();
  }
  log.info("Set interval to {} seconds", interval.count());
}

void MetricsCounter::periodic_send_task() {
  log.debug("Periodic send task triggered");
  const Result sent = report(false);
  if (sent) return log.debug("Reset window after successful send");
  log.error("Failed to send metrics in periodic task: {}", sent.error().debug());
}

// ---- Reports

Result MetricsCounter::send_metrics_event_and_reset() {
  log.debug("Sending metrics immediately and resetting window");
  Result sent = report(true);
  if (sent) log.debug("Reset window after immediate send");
  return sent;
}

void MetricsCounter::clear() {
  (void)close_window();
}

Result MetricsCounter::report(bool synchronous) {
  const ClosedWindow window = close_window();
  Result sent = send_metrics_event(window, synchronous);
  if (sent) return sent;
  const std::lock_guard lock(mutex_);
  window_.put_back(window.totals);
  return sent;
}

MetricsCounter::ClosedWindow MetricsCounter::close_window() {
  const std::lock_guard lock(mutex_);
  return {window_.close(current_timestamp(runtime_.clock())), group_settings_};
}

Result MetricsCounter::send_metrics_event(const ClosedWindow& window, bool synchronous) {
  if (!window.settings) return fail({EndpointError::SerializationError, "Missing group settings"});
  const auto event =
      EndpointMetricsEvent::create(runtime_.clock(), *window.settings, to_metrics_data(window.totals));
  if (!event) return fail(event.error());

  const std::string_view how = synchronous ? " synchronously" : "";
  const auto sent = channel_.send(
      telemetry::RawEvent{TelemetryEventType::EndpointMetricsEvent, json::write(*event)}, synchronous);
  if (!sent) {
    std::string text =
        fmt::format("Failed to send endpoint metrics event{}: {}", how, json::debug(sent.error()));
    log.text(logging::Level::Error, text);
    return fail({EndpointError::TelemetryError, std::move(text)});
  }
  log.debug("Successfully sent endpoint metrics event{}", how);
  return {};
}

void MetricsCounter::stop_telemetry_worker(tasks::Clock::Time deadline) {
  channel_.stop_background_worker(deadline);
  log.info("Telemetry background worker stopped");
}

void MetricsCounter::restart_telemetry_worker() {
  channel_.restart_background_worker();
  log.info("Telemetry background worker restarted");
}

}  // namespace talvo_sdk::endpoint
