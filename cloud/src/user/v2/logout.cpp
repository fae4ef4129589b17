// The logout: nothing of the agent stays behind, and neither heartbeat nor download still works for them.
#include "user/client/end_task.h"
#include "user/v2/log.h"
#include "user/v2/records/requests.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {

// The host hears of it last: it may log in again at once, and the new session must find nothing left to do.
UserV2::Result UserV2::deactivate_user_inner(const UserError& reason,
                                             const std::function<void()>& on_logged_out,
                                             const std::stop_token& stop) {
  log.info("Deactivating user... error: {}", reason.text());
  end_task(ref_->heartbeat_task, ref_->mutex);
  model_service_.stop_downloads();
  model_service_.set_selected_models({});
  if (const std::optional<AuthInfo> auth = forget_user()) end_session(*auth, stop);
  set_is_activated(false);
  on_logged_out();
  return send_event(deactivation_for(reason));
}

// Waits for a renewal that is under way, and so gives the last token. None when nobody is logged in.
std::optional<AuthInfo> UserV2::forget_user() {
  const std::lock_guard no_renewal(ref_->refresh_lock);
  const std::lock_guard no_storing(ref_->store_mutex);
  if (const auto cleared = ref_->record_store.clear(); !cleared) {
    log.warn("Failed to clear agent info: {}", cleared.error().text);
  }
  const std::lock_guard lock(ref_->mutex);
  std::optional<AuthInfo> auth = ref_->auth_info();
  if (const auto cleared = ref_->credential_store.clear(); !cleared) {
    log.warn("Failed to clear user credential: {}", cleared.error().text);
  }
  ref_->user_info.reset();
  return auth;
}

// What a successful reply says stays out of the log: it is free text from a service that knows the tokens.
void UserV2::end_session(const AuthInfo& auth, const std::stop_token& stop) const {
  const UserDeactivateRequest body{auth.login_id, system_info_->machine.name};
  if (const auto reply = api_.request<json::Any>(auth.call(V2Endpoint::Logout), stop, body)) {
    log.info("User Deactivate succeeded");
  } else {
    log.error("User Deactivate failed with err:{}", reply.error().text());
  }
}

}  // namespace talvo_sdk::user::v2
