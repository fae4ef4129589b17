// What the engine half reports, down to the SDK's end, goes to those who work for the logged-in user. The host
// hears nothing of it.
#include "user/service/log.h"
#include "user/service/user_service.h"
#include "utils/json/json.h"

namespace talvo_sdk::user {

using types::enums::TelemetryEventType;

// The state manager hears of usage also without a user, so that it can tell the next one's sound from the rest. The
// start is reported without a user, though a login may have overtaken it.
void UserService::handle_telemetry_event(TelemetryEventType type, const std::string& json,
                                         const std::stop_token& stop) {
  if (type == TelemetryEventType::RawUsageEvent) {
    const auto taken = state_manager_.handle_raw_usage_event(json);
    if (!taken) log.error("Failed to handle raw usage event: {}", taken.error().debug());
    return;
  }
  const PortalVersion active = active_;
  if (active == PortalVersion::None || type == TelemetryEventType::ApplicationStart) {
    prelogin_.try_send(type, json, stop);
  } else if (active == PortalVersion::Current) {
    client_.handle_telemetry_event(type, json);
  } else {
    older_client_.handle_telemetry_event(type, json);
  }
}

void UserService::handle_screen_lock(bool locked, const std::stop_token&) {
  if (active_ == PortalVersion::Current) state_manager_.handle_screen_lock(locked);
}

void UserService::publish_transcripts(const std::string& json, const std::stop_token&) {
  if (active_ != PortalVersion::Current) return;
  const auto utterance = json::read<types::structs::TranscriptPublishEventData>(json);
  if (!utterance) return log.error("Failed to parse transcript: {}", utterance.error().text);
  const auto published = state_manager_.publish_transcripts(*utterance);
  if (!published) log.error("Failed to publish transcript: {}", published.error().debug());
}

void UserService::notify_qsi_drain(const std::string& call_id, const std::stop_token&) {
  if (active_ == PortalVersion::Current) state_manager_.drain_active_call(call_id, /*synchronous=*/false);
}

// ---- The end

// A login or logout that the end has stopped may still be at work, so this waits for its turn.
void UserService::handle_shutdown(const std::stop_token& stop) {
  const SessionTurns::Turn turn(turns_, SessionTurns::Logout, stop);
  older_client_.save_user_info();
  log_endpoint_out();
  prelogin_.try_send(TelemetryEventType::ApplicationExit, R"({"terminate_reason":"shutdown"})", stop);
  older_client_.models().stop_downloads();
  client_.models().stop_downloads();
}

// Without a login these events would name nobody.
void UserService::log_endpoint_out() {
  if (!state_manager_.get_logged_in_status()) return;
  const auto updated = state_manager_.update_state_synchronously(endpoint::LoggedInStatusChanged{false});
  if (!updated) log.error("Failed to update logged-out state: {}", updated.error().text());
  state_manager_.finalize_active_call(/*synchronous=*/true);
  state_manager_.stop_background_workers();
}

}  // namespace talvo_sdk::user
