// The reporter's task, and one send from the provider's payload to its reset.
#include "endpoint/metrics/metrics_reporter.h"

#include <utility>

#include <fmt/format.h>

#include "utils/json/json.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {

// The right to send, as long as this lives. False when the stop came first.
class MetricsReporter::Turn {
 public:
  Turn(MetricsReporter& reporter, const std::stop_token& stop) : reporter_(reporter) {
    std::unique_lock lock(reporter_.mutex_);
    reporter_.send_ended_.wait(lock, stop, [this] { return !reporter_.sending_; });
    taken_ = !stop.stop_requested();
    if (taken_) reporter_.sending_ = true;
  }

  ~Turn() {
    if (!taken_) return;
    const std::lock_guard lock(reporter_.mutex_);
    reporter_.sending_ = false;
    reporter_.send_ended_.notify_all();
  }

  Turn(const Turn&) = delete;

  explicit operator bool() const { return taken_; }

 private:
  MetricsReporter& reporter_;
  bool taken_ = false;
};

MetricsReporter::MetricsReporter(const ProducerSetup& setup, std::string_view name, const EventRoute& route,
                                 types::enums::TelemetryEventType event_type,
                                 MetricsPayloadProviderTrait& provider)
    : runtime_(setup.runtime),
      tag_(fmt::format("MetricsReporter[{}]", name)),
      event_type_(event_type),
      provider_(provider),
      channel_(setup, token_, route) {}

MetricsReporter::~MetricsReporter() {
  end_task();
}

void MetricsReporter::set_group_settings(const GroupSettings& settings) {
  if (const auto taken = token_->set_text(settings.bearer_token); !taken) {
    log_.error("Failed to parse bearer token from group settings as JWT: {}", taken.error());
  }
  {
    const std::lock_guard lock(mutex_);
    group_settings_ = settings;
  }
  if (!channel_.is_initialized()) {
    if (const auto ready = channel_.ensure_initialized()) {
      log_.info("Telemetry initialized");
    } else {
      log_.error("Failed to initialize telemetry: {}", ready.error().text());
    }
  }
  log_.debug("Updated group settings");
}

void MetricsReporter::set_bearer_token(const auth_token::JwtToken& token) {
  token_->set(token);
}

// ---- The periodic task

void MetricsReporter::start() {
  const std::lock_guard lock(mutex_);
  if (task_) return log_.warn("Task already running");
  start_task();
}

// The new task takes the old one's place in one step, so a stop from another thread can't fall between the two.
void MetricsReporter::set_interval(std::chrono::seconds interval) {
  std::unique_lock lock(mutex_);
  if (interval == interval_) return;
  interval_ = interval;
  tasks::RepeatingTask old = std::move(task_);
  old.request_stop();
  if (old) start_task();
  lock.unlock();
  old.wait();
  log_.info("Set interval to {}s", interval.count());
}

void MetricsReporter::stop(bool flush_now) {
  end_task();
  if (flush_now) {
    if (const Result sent = send(true, {}); !sent) log_.warn("Last send failed: {}", sent.error().debug());
  }
  log_.info("Stopped, flush_now={}", flush_now);
}

// With the mutex held.
void MetricsReporter::start_task() {
  task_ = tasks::RepeatingTaskBuilder{.period = interval_, .delay_first_run = true}.start(
      runtime_, [this](const std::stop_token& stop) { periodic_send_task(stop); });
  if (task_) log_.info("Started with interval {}s", interval_.count());
}

void MetricsReporter::end_task() {
  std::unique_lock lock(mutex_);
  tasks::RepeatingTask task = std::move(task_);
  lock.unlock();
  task.request_stop();
  task.wait();
  if (task) log_.info("Stopped");
}

void MetricsReporter::periodic_send_task(const std::stop_token& stop) {
  log_.debug("Periodic send task triggered");
  if (const Result sent = send(false, stop); !sent)
    log_.error("Periodic send failed: {}", sent.error().debug());
}

// ---- Sending

// A stop only ends the wait for the turn. An event that is stored has to be followed by the reset.
Result MetricsReporter::send(bool synchronous, const std::stop_token& stop) {
  const Turn turn(*this, stop);
  if (!turn) return {};
  std::unique_lock lock(mutex_);
  const std::optional<GroupSettings> settings = group_settings_;
  lock.unlock();

  const std::uint64_t now = time_utils::current_timestamp(runtime_.clock());
  auto payload = provider_.prepare_payload(settings, now);
  if (!payload) return fail(payload.error());
  if (!*payload) {
    log_.debug("Payload not ready, skipping periodic send");
    return {};
  }
  std::string& body = **payload;
  log_.debug("Periodic send payload: {} bytes, payload={}", body.size(), body);
  if (Result sent = send_prebuilt_json(std::move(body), synchronous); !sent) return sent;
  provider_.reset_window(now);
  log_.debug("Metrics event sent successfully");
  return {};
}

Result MetricsReporter::send_prebuilt_json(std::string body, bool synchronous) {
  const auto sent = channel_.send(telemetry::RawEvent{event_type_, std::move(body)}, synchronous);
  if (sent) return {};
  return fail({EndpointError::TelemetryError, "Failed to send metrics event: " + json::debug(sent.error())});
}

}  // namespace talvo_sdk::endpoint
