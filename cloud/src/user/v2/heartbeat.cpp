// The heartbeat: tells the service that the agent is there, and takes back what the workspace allows now.
#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "user/v2/log.h"
#include "user/v2/records/requests.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {
namespace {

using messaging::Messages;

// The environment may name any number of minutes. 0, and all that is no count, stands for the usual period.
std::chrono::minutes heartbeat_interval() {
  constexpr std::chrono::minutes kUsual{30};
  constexpr std::uint64_t kTenYears = 5'256'000;
  const char* const variable = std::getenv("HEARTBEAT_INTERVAL_V2");
  std::string_view text = variable ? variable : "";
  if (text.starts_with('+')) text.remove_prefix(1);
  std::uint64_t minutes = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), minutes);
  if (error != std::errc() || end != text.end() || minutes == 0) return kUsual;
  return std::chrono::minutes(std::min(minutes, kTenYears));
}

}  // namespace

// False when the system has no thread for it.
bool UserV2::start_heartbeat() {
  const std::chrono::minutes period = heartbeat_interval();
  const std::lock_guard lock(ref_->mutex);
  if (ref_->heartbeat_task) log.info("Stopping existing heartbeat");
  log.info("Heartbeat interval set to {} minutes", period.count());
  ref_->heartbeat_task = tasks::RepeatingTaskBuilder{.period = period, .delay_first_run = true}.start(
      runtime_, [this](const std::stop_token& stop) { heartbeat(stop); });
  if (!ref_->heartbeat_task) return false;
  log.info("Heartbeat task started");
  return true;
}

// One heartbeat, and what its failure means. The next one comes in any case: only a logout ends them.
void UserV2::heartbeat(const std::stop_token& stop) {
  const auto auth = get_auth_info(stop);
  const Result result = auth.and_then([&](const AuthInfo& auth) { return heartbeat_iteration(auth, stop); });
  if (result || stop.stop_requested()) return;
  const UserError& error = result.error();
  log.error("Heartbeat failed: {}", error.text());
  if (!auth) return;  // a renewal that is refused ends the session itself
  const bool is_told = error.kind == UserError::UserDisabled || error.kind == UserError::SessionExpired;
  if (is_told) return end_session(error);
  // The service may dislike something else in the request, or this access token alone. The next call renews that,
  // and so finds out.
  const std::lock_guard lock(ref_->mutex);
  auto& credential = ref_->credential_store.value;
  const bool is_refused = error.refusal >= UserError::Refusal::Doubtful;
  if (is_refused && credential && can_be_renewed(*credential))
    credential->expire_access_token(runtime_.clock());
}

UserV2::Result UserV2::heartbeat_iteration(const AuthInfo& auth, const std::stop_token& stop) {
  log.info("Heartbeat iteration");
  const auto reply = send_heartbeat(auth, stop);
  if (!reply) return fail(reply.error());
  log.info("HeartbeatResponse {}", json::debug(*reply));
  if (reply->is_disabled) {
    log.error("User is disabled");
    return fail(UserError::UserDisabled);
  }
  if (reply->is_login_expired) {
    log.error("User login expired");
    return fail(UserError::SessionExpired);
  }

  const std::lock_guard lock(ref_->mutex);
  if (!ref_->user_info) return user_info_not_found();
  ref_->user_info->agent_info.app_config = reply->app_config;
  return send_event(Messages::HeartBeat{ref_->user_info->to_heartbeat_data()});
}

// A request that the stop has cut off says nothing about the service's health, and posts nothing.
Expected<HeartbeatResponse, UserError> UserV2::send_heartbeat(const AuthInfo& auth,
                                                              const std::stop_token& stop) {
  const auto models = model_service_.get_models_for_heartbeat();
  if (!models) return fail(models.error());

  const HeartbeatRequest body{.login_id = auth.login_id,
                              .workspace_key = auth.workspace_key,
                              .machine_name = system_info_->machine.name,
                              .app_version = system_info_->app_version.to_string(),
                              .models = *models,
                              .os_type = system_info_->operating_system.name};
  auto reply = api_.request<HeartbeatResponse>(auth.call(V2Endpoint::Heartbeat), stop, body);
  if (stop.stop_requested()) return stopped();
  const Result sent = send_event(Messages::HealthCheck{{{.heartbeat_succeeded = reply.has_value()}}});
  if (!sent) return fail(sent.error());
  return reply;
}

}  // namespace talvo_sdk::user::v2
