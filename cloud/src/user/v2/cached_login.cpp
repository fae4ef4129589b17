// The login of a returning agent, with what the last one has left behind: the record in the database and the
// credential in the key store.
#include "user/v2/log.h"
#include "user/v2/records/requests.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {

UserV2::Activation UserV2::cached_activate_user_inner(const std::stop_token& stop) {
  if (is_activated()) {
    log.info("Agent already logged in");
    return fail(UserError::SessionExists);
  }
  const auto stored = load_last_login();
  if (!stored) return fail(stored.error());
  const auto& [record, credential] = *stored;
  const auto reply = check_agent_is_free(credential, stop)
                         .and_then([&] { return revive_tokens(stored->credential, stop); })
                         .and_then([&] { return auto_activate_user(*stored, stop); });
  if (!reply) return fail(reply.error());
  if (reply->agent_info.is_disabled) return fail(UserError::UserDisabled);
  {
    const std::lock_guard lock(ref_->mutex);
    ref_->user_info = UserV2Info{.login_id = credential.user_id,
                                 .workspace_key = credential.group_id,
                                 .model_type = reply->model_type,
                                 .is_fallback_nc_synthesis_enabled = record.is_fallback_nc_synthesis_enabled,
                                 .agent_info = reply->agent_info};
  }
  return begin_session(record.selected_models, stop);
}

// ---- What is stored

Expected<UserV2::LastLogin, UserError> UserV2::load_last_login() {
  const std::optional<UserV2Info> record = load_user_info();
  const std::optional<UserCredential> credential = record ? load_credential() : std::nullopt;
  // The record may be another agent's, from another process with the same storage directory.
  if (!credential || credential->user_id != record->login_id) return fail(UserError::NoCachedCredentials);
  if (!record->agent_info.agent_preferences.is_auto_login_enabled) {
    log.info("Auto login is disabled for this user");
    return fail(UserError::UserDisabled);
  }
  if (credential->user_id.empty() || credential->group_id.empty()) {
    log.info("No Credentials found!!");
    return fail(UserError::EmptyCredentials);
  }
  return LastLogin{*record, *credential};
}

std::optional<UserV2Info> UserV2::load_user_info() {
  const std::lock_guard lock(ref_->store_mutex);
  const auto stored = ref_->record_store.load<UserV2Info>();
  if (!stored) {
    log.error("Failed to load agent info: {}", stored.error().text);
  } else if (!*stored) {
    log.error("No cached agent info found");
  }
  return stored.value_or(std::nullopt);
}

// Anew each time: the other account client, or another SDK of this process, may have changed it.
std::optional<UserCredential> UserV2::load_credential() {
  const std::lock_guard no_renewal(ref_->refresh_lock);
  const std::lock_guard lock(ref_->mutex);
  if (const auto loaded = ref_->credential_store.load(); !loaded) {
    log.info("Credential load failed: {}", loaded.error().text);
    ref_->credential_store.value.reset();
  }
  return ref_->credential_store.value;
}

// ---- The requests

UserV2::Result UserV2::check_agent_is_free(const UserCredential& credential,
                                           const std::stop_token& stop) const {
  const UserIsActivatedRequest body{credential.group_id, credential.user_id, system_info_->machine.name};
  log.info("IsUserActivated request: {}", json::debug(body));
  const auto reply = api_.request<IsActivatedResponse>({V2Endpoint::IsLoggedIn}, stop, body);
  if (!reply) return fail(reply.error());
  log.info("IsUserActivated response: {}", json::debug(*reply));
  if (reply->is_logged_in) {
    log.info("User already logged in");
    return fail(UserError::SessionExists);
  }
  if (reply->is_disabled) {
    log.info("User is disabled");
    return fail(UserError::UserDisabled);
  }
  return {};
}

// An access token that is still good would carry the session only until its own expiry.
UserV2::Result UserV2::revive_tokens(const UserCredential& credential, const std::stop_token& stop) {
  if (!can_be_renewed(credential)) {
    log.error("Refresh token missing or expired, need to re-authenticate");
    return fail(UserError::TokenExpired);
  }
  Result valid = ensure_valid_token(stop);
  if (!valid) log.error("Failed to refresh access token: {}", valid.error().text());
  return valid;
}

Expected<UserAutoActivateResponse, UserError> UserV2::auto_activate_user(const LastLogin& last,
                                                                         const std::stop_token& stop) const {
  const auto log_in =
      [&](const model_service::PackagedModels& models) -> Expected<UserAutoActivateResponse, UserError> {
    const std::optional<UserCredential> renewed = current_credential();
    if (!renewed) return fail(UserError::NoCachedCredentials);
    const UserAutoActivateRequest body{.workspace_key = last.credential.group_id,
                                       .login_id = last.credential.user_id,
                                       .machine_name = system_info_->machine.name,
                                       .app_version = system_info_->app_version.to_string(),
                                       .os_type = system_info_->operating_system.name,
                                       .models = models};
    return api_.request<UserAutoActivateResponse>(
        {V2Endpoint::AutoLogin, std::to_string(last.record.agent_info.agent_id),
         renewed->access_token.text()},
        stop, body);
  };
  auto reply = model_service_.get_models_for_request(last.record.selected_models).and_then(log_in);
  if (reply) {
    log.info("auto_activate_user_resp {}", json::debug(*reply));
  } else {
    log.error("Failed to auto activate user: {}", reply.error().text());
  }
  return reply;
}

}  // namespace talvo_sdk::user::v2
