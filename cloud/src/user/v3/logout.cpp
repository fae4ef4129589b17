// The logout: nothing of the user stays behind, and no task still works for them.
#include <new>

#include "user/client/end_task.h"
#include "user/v3/log.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::AuthenticationMechanism;

}  // namespace

// The host hears of it last: it may log in again at once, and the new session must find nothing left to do.
UserV3::Result UserV3::deactivate_user_inner(const UserError& reason,
                                             const std::function<void()>& on_logged_out,
                                             const std::stop_token& stop) {
  log.info("Deactivating user... error: {}", reason.text());
  end_task(ref_->heartbeat_task, ref_->mutex);
  const auto credential = forget_user();
  if (!credential && !ref_->is_activated) {  // one that ran out of memory halfway is finished
    log.error("No user context available, skipping deactivate");
    return fail({UserError::UnknownError, "No user context available"});
  }

  state_manager_.finalize_active_call(/*synchronous=*/false);
  notify_portal_auth();
  if (credential) end_identity_session(*credential, stop);
  reset_state();
  const bool was_activated = ref_->is_activated.exchange(false);
  on_logged_out();
  if (!was_activated) {
    log.error("User is not activated, skipping deactivation");
    return {};
  }
  try {
    return send_event(deactivation_for(reason));
  } catch (const std::bad_alloc&) {
    ref_->is_activated = true;  // the host still has to be told: by the next logout
    throw;
  }
}

// Takes back what a login has set up in the endpoint's state and the model service.
void UserV3::reset_state() {
  const auto updated = state_manager_.update_state(endpoint::LoggedInStatusChanged{false});
  if (!updated) log.error("Failed to update logged-out state: {}", updated.error().text());
  model_service_.stop_downloads();
  model_service_.set_selected_models({});
  state_manager_.stop_background_workers();  // they need the user's token for the last events
  state_manager_.set_group_settings({});
  ref_->endpoint_telemetry.set_group_settings({});
}

// None when nobody is logged in.
std::optional<UserCredential> UserV3::forget_user() {
  const std::lock_guard no_renewal(ref_->refresh_lock);
  const std::lock_guard lock(ref_->mutex);
  std::optional<UserCredential> credential = ref_->credential_store.value;
  if (!credential) return credential;
  if (const auto cleared = ref_->credential_store.clear(); !cleared) {
    log.warn("Failed to clear user credential: {}", cleared.error().text);
  }
  ++ref_->session;
  ref_->email_otp_details.reset();
  ref_->entitlements.reset();
  ref_->endpoint_details.reset();
  ref_->endpoint_preferences.reset();
  ref_->entitled_models.clear();
  return credential;
}

// The user is logged out whatever the identity service answers. What a successful reply says stays out of the
// log: it is free text from a service that knows the tokens.
void UserV3::end_identity_session(const UserCredential& credential, const std::stop_token& stop) const {
  const std::string& token = credential.access_token.text();
  const auto mechanism = credential.authentication_mechanism;
  if (mechanism == AuthenticationMechanism::SingleSignOn || mechanism == AuthenticationMechanism::Google) {
    const auto reply = request_identity<json::Any>(IdentityEndpoint::TokenRevoke,
                                                   OAuth2TokenRevokeRequest{credential.email}, stop, token);
    if (reply) {
      log.info("User OAuth2 Revoke succeeded");
    } else {
      log.error("User OAuth2 Logout failed with err:{}", reply.error().text());
    }
    return;
  }
  const auto reply = request_identity<json::Any>(IdentityEndpoint::UakLogout, UakLogoutRequest{token}, stop);
  if (reply) {
    log.info("User Deactivate succeeded");
  } else {
    log.error("User Deactivate failed with err:{}", reply.error().text());
  }
}

}  // namespace talvo_sdk::user::v3
