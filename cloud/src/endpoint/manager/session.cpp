// Who reports and with which token, and what a login and a logout set off.
#include "endpoint/manager/log.h"
#include "endpoint/manager/state_manager.h"

namespace talvo_sdk::endpoint {

// The token comes first: a service that is started here at once posts what earlier runs have left.
void StateManager::set_group_settings(const GroupSettings& settings) {
  const std::lock_guard flow(flow_);
  if (const auto taken = bearer_token_->set_text(settings.bearer_token); !taken) {
    log.error("Failed to parse bearer token from group settings: {}", taken.error());
  }
  metrics_counter_.set_group_settings(settings);
  call_manager_.set_group_settings(settings);
  raw_reporter_.set_group_settings(settings);
  if (const Result ready = transcript_service_.ensure_telemetry_initialized(); !ready) {
    log.error("Failed to eagerly initialize transcript telemetry: {}", ready.error().debug());
  }
  start_reporting();
  const std::lock_guard lock(inner_mutex_);
  inner_.group_settings = settings;
}

void StateManager::set_bearer_token(const auth_token::JwtToken& token) {
  bearer_token_->set(token);
  log.debug("Bearer token updated successfully");
  call_manager_.set_bearer_token(token);
  raw_reporter_.set_bearer_token(token);
}

// With `flow_` held. A heartbeat repeats the login, which says nothing of the screen. A new login does: an
// unlock that came while nobody was logged in never arrived.
void StateManager::handle_login_sequence(const EndpointState& before) {
  if (!before.logged_in_status) screen_locked_ = false;
  start_reporting();
}

// With `flow_` held.
void StateManager::begin_logout_sequence() {
  tell_counters(all_off_updates());
  metrics_counter_.stop();
  const std::lock_guard lock(inner_mutex_);
  inner_.state.hardware_state.headset.reset();
  inner_.state.hardware_state.mic.reset();
}

// Without `flow_`. Usage that could not be sent is cleared, so that the next user isn't billed for it.
void StateManager::finish_logout_sequence() {
  if (const Result sent = metrics_counter_.send_metrics_event_and_reset(); !sent) {
    log.error("Failed to send metrics on logout: {}", sent.error().debug());
  }
  metrics_counter_.clear();
  stop_raw_reporter();
  raw_metrics_provider_.clear();
}

}  // namespace talvo_sdk::endpoint
