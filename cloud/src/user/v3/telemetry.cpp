// What becomes of each type of event that the engine half reports while a user is logged in.
#include "endpoint/events/event_state_converter.h"
#include "user/v3/log.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::TelemetryEventType;

// It gets the length of an event and never its text, which may hold spoken words.
void log_failure(std::string_view what, const endpoint::Result& result) {
  if (!result) log.error("{}: {}", what, result.error().debug());
}

}  // namespace

void UserV3::handle_telemetry_event(TelemetryEventType type, const std::string& json_data) {
  if (!takes_events()) return;
  switch (type) {
    case TelemetryEventType::ScreenLockEvent:
      log.debug("ScreenLockEvent telemetry: json_data=<{} bytes>", json_data.size());
      return state_manager_.handle_screen_lock(true);
    case TelemetryEventType::ScreenUnlockEvent:
      log.debug("ScreenUnlockEvent telemetry: json_data=<{} bytes>", json_data.size());
      return state_manager_.handle_screen_lock(false);
    case TelemetryEventType::CallTrackEvent:
      return log_failure("Failed to handle CallTrackEvent",
                         state_manager_.handle_call_track_event(json_data));
    case TelemetryEventType::EndpointStateEvent:
      return log_failure("Failed to handle endpoint state event",
                         state_manager_.handle_endpoint_state_event(json_data));
    case TelemetryEventType::EndpointMetricsEvent:
      return log.info("EndpointMetricsEvent received (not yet implemented)");
    default:
      return log_failure("Failed to send endpoint telemetry event", send_as_telemetry(type, json_data));
  }
}

// The flag stays set to the end of a logout, which can take seconds. A call or a feature that was reported
// meanwhile would stay on for the next user.
bool UserV3::takes_events() const {
  const std::lock_guard lock(ref_->mutex);
  return is_activated() && ref_->credential_store.value;
}

endpoint::Result UserV3::send_as_telemetry(TelemetryEventType type, const std::string& json_data) {
  const std::string type_name = json::debug(type);
  log.debug("Telemetry event (fallback path): event_type={}, json_data=<{} bytes>", type_name,
            json_data.size());
  auto event = endpoint::try_convert_to_event_state(type, json_data);
  if (!event) {
    log.debug("Event type {} not handled by V3, ignoring", type_name);
    return {};
  }
  return ref_->endpoint_telemetry.send_converted_event(event->name, std::move(event->data),
                                                       system_info_->app_version.to_string(),
                                                       state_manager_.get_current_state());
}

}  // namespace talvo_sdk::user::v3
