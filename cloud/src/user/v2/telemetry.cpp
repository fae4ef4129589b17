// The client's telemetry: which events it takes, and the switch from collecting them to sending them.
#include "telemetry/routing/router.h"
#include "user/client/end_task.h"
#include "user/v2/log.h"
#include "user/v2/telemetry_config.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {
namespace {

using types::enums::Environment;
using types::enums::TelemetryEventType;

// Decides by type alone, except in the default case. The start, exit, logout and frame drop events
// are taken with or without a logged-in agent; the rest need one. A type newly added to the enum
// falls under the default.
bool is_reported(TelemetryEventType type, bool is_activated) {
  using enum TelemetryEventType;
  switch (type) {
    case EndpointStateEvent:
    case EndpointMetricsEvent:
    case EndpointCallCountersEvent:
    case RawUsageEvent:
      return false;  // only the current service has these
    case ApplicationStart:
    case ApplicationExit:
    case AgentLogout:
    case FrameDropsDetected:
      return true;
    default:
      return is_activated;
  }
}

// False after a failure. The events then go on waiting.
bool send_to(const TelemetryConfig& config, telemetry::TelemetryTrait& service, Environment environment) {
  log.info("Got telemetry config: {}", json::debug(config));
  // A service that already sends just gets the new address. One that is still collecting, or not
  // yet started, goes the longer way below, where the events collected so far are handed over.
  if (service.is_initialized() && !service.is_preflight()) {
    const auto updated = service.update_telemetry_config(config.url, environment, config.instrumentation_id);
    if (!updated) log.error("Failed to update telemetry config: {}", updated.error().text());
    // False makes fetch_telemetry_config wait and ask the service again, so a failure here is not
    // the last attempt.
    return updated.has_value();
  }
  // There must be a collection before it can be promoted. This starts one if none is running.
  if (const auto collecting = telemetry::ensure_preflight(service, environment); !collecting) {
    log.error("Failed to initialize preflight telemetry: {}", collecting.error().text());
    return false;
  }
  const auto promoted = service.promote_preflight(config.url, environment, config.instrumentation_id);
  if (!promoted) log.error("Failed to promote preflight telemetry: {}", promoted.error().text());
  return promoted.has_value();
}

}  // namespace

// An event that is not taken is dropped silently, and a failure to route one is only logged. The
// caller learns of neither.
void UserV2::handle_telemetry_event(TelemetryEventType type, const std::string& json) {
  if (!is_reported(type, is_activated())) return;
  const auto routed = telemetry::route_telemetry_event(*telemetry_, environment_, type, json);
  if (!routed) log.error("Failed to route telemetry event: {}", json::debug(routed.error()));
}

// A failure is logged and goes no further, so the caller carries on regardless.
void UserV2::discard_preflight() {
  const auto discarded = telemetry_->discard_preflight();
  if (!discarded) log.error("Failed to discard preflight telemetry: {}", discarded.error().text());
}

void UserV2::report_model_versions(const std::vector<types::structs::ModelInfo>& selected) {
  auto versions = model_service_.resolve_telemetry_model_versions(selected);
  if (!versions) return log.error("Failed to resolve telemetry model versions: {}", versions.error().text());
  // If no version could be worked out, the versions set earlier stay in place.
  if (!versions->empty()) telemetry_->set_model_versions(std::move(*versions));
}

// The task of an earlier login ends first. If it finished last, this workspace's events would go to that one's
// address.
void UserV2::spawn_telemetry_promotion(std::int32_t workspace_id) {
  // The mutex is handed to end_task, so this call comes before the lock is taken below. The lock
  // then covers storing the new task.
  end_task(ref_->telemetry_promotion, ref_->mutex);
  const std::lock_guard lock(ref_->mutex);
  // The task outlives this call. It holds its own copy of the workspace id but uses the client
  // through `this`, so it has to end before the client does.
  ref_->telemetry_promotion = runtime_.start([this, workspace_id](const std::stop_token& stop) {
    // The result of send_to goes back to the fetch loop. An address that the telemetry service
    // refuses is therefore asked for again, like a failed request.
    const auto promote = [this](const TelemetryConfig& config) {
      return send_to(config, *telemetry_, environment_);
    };
    fetch_telemetry_config(api_, workspace_id, promote, runtime_.clock(), stop);
  });
}

}  // namespace talvo_sdk::user::v2
