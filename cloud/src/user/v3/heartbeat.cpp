// The heartbeat: tells the account service that the endpoint is alive, and learns what has changed there.
#include "user/client/refusal.h"
#include "user/v3/log.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

using messaging::Messages;

constexpr std::chrono::seconds kUsualHeartbeatInterval{120};

}  // namespace

// False when the system has no thread for it.
bool UserV3::start_heartbeat() {
  const std::lock_guard lock(ref_->mutex);
  if (ref_->heartbeat_task) log.info("Stopping existing heartbeat");
  ref_->is_confirmed = false;
  const std::uint64_t seconds = ref_->entitlements ? ref_->entitlements->settings.hb_frequency_in_seconds : 0;
  ref_->heartbeat_task = tasks::RepeatingTaskBuilder{.period = sound_period(seconds, kUsualHeartbeatInterval),
                                                     .delay_first_run = true}
                             .start(runtime_, [this](const std::stop_token& stop) { heartbeat(stop); });
  if (!ref_->heartbeat_task) return false;
  log.info("Heartbeat task started");
  return true;
}

// One heartbeat, and what its failure means. The next one comes in any case: only a logout ends them.
void UserV3::heartbeat(const std::stop_token& stop) {
  const auto auth = authorize(stop);
  const Result result =
      auth.and_then([&](const Authorization& auth) { return heartbeat_iteration(auth, stop); });
  if (result) ref_->is_confirmed = false;
  if (result || stop.stop_requested()) return;
  const UserError& error = result.error();
  log.error("Heartbeat failed: {}", error.text());
  if (!auth) return;  // a renewal that is refused ends the session itself
  if (says_session_is_over(error)) return heed_refusal(error, *auth);
  // Once in a row, which may last for hours: each renewal voids the refresh token, and its reply may get lost. One that
  // met an outage doesn't count, or the service might refuse the old token until it expires.
  const bool is_refused = error.refusal >= UserError::Refusal::Doubtful;
  if (is_refused && !ref_->is_confirmed) ref_->is_confirmed = confirm_user(*auth, stop);
}

// Once the token has fired, the iteration ends without a message: a logout waits for its end, and nobody may
// hear of the former user afterwards.
UserV3::Result UserV3::heartbeat_iteration(const Authorization& auth, const std::stop_token& stop) {
  const auto reply = get_heartbeat_data(auth, stop);
  if (!reply) return fail(reply.error());
  log.info("HeartbeatResponse {}", json::debug(*reply));

  const auto [details_changed, entitlements_changed] = changes(reply->data);
  if (!details_changed && !entitlements_changed) return {};
  if (details_changed) {
    log.info("Endpoint details have changed, refreshing...");
    if (Result fetched = get_endpoint_details(stop); !fetched) return fetched;
  }
  if (entitlements_changed) {
    log.info("Group entitlements have changed, refreshing...");
    if (Result fetched = get_entitlements(stop); !fetched) return fetched;
  }

  log.info("Data refreshed after heartbeat, generating update event...");
  auto data = build_heartbeat_event_data();
  if (!data) return fail(data.error());
  configure_state_after_activation(data->user, data->group, data->settings, stop);
  if (stop.stop_requested()) return stopped();
  return send_event(Messages::HeartBeat{std::move(*data)});
}

Expected<HeartbeatResponse, UserError> UserV3::get_heartbeat_data(const Authorization& auth,
                                                                  const std::stop_token& stop) {
  log.info("Sending heartbeat for group_id: {} endpoint_id: {}", auth.group_id, auth.endpoint_id);
  auto reply = request<HeartbeatResponse>(
      {ApiEndpoint::Heartbeat, {auth.group_id, auth.endpoint_id}, auth.access_token}, stop);
  if (stop.stop_requested()) return stopped();
  const Result sent = send_event(Messages::HealthCheck{{{.heartbeat_succeeded = reply.has_value()}}});
  if (!sent) return fail(sent.error());
  return reply;
}

UserV3::Changes UserV3::changes(const HeartbeatResponseData& stamps) const {
  const std::lock_guard lock(ref_->mutex);
  const auto& details = ref_->endpoint_details;
  const auto& entitlements = ref_->entitlements;
  return {
      .details = !details || details->last_updated_at != stamps.endpoint_details_last_updated_at,
      .entitlements = !entitlements ||
                      entitlements->features.last_updated_at != stamps.group_features_last_updated_at ||
                      entitlements->settings.last_updated_at != stamps.group_settings_last_updated_at,
  };
}

}  // namespace talvo_sdk::user::v3
