// The life of the access token: when it is renewed, and how.
#include "user/client/refusal.h"
#include "user/v2/log.h"
#include "user/v2/records/requests.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {

Expected<AuthInfo, UserError> UserV2::get_auth_info(const std::stop_token& stop) {
  if (const Result valid = ensure_valid_token(stop); !valid) {
    log.error("Failed to refresh token: {}", valid.error().text());
    return fail(valid.error());
  }
  const std::lock_guard lock(ref_->mutex);
  if (auto auth = ref_->auth_info()) return std::move(*auth);
  if (!ref_->credential_store.value) return not_authenticated();
  return fail({UserError::UnknownError, "User info not available"});
}

UserV2::Result UserV2::ensure_valid_token(const std::stop_token& stop) {
  return ref_->refresh_lock.renew_if_due(
      [this] { return is_due_for_renewal(current_credential(), runtime_.clock(), log); },
      [this] { return refresh_access_token(); }, stop);
}

// Runs with the refresh lock held.
UserV2::Result UserV2::refresh_access_token() {
  log.info("Refreshing access token");
  const std::optional<UserCredential> credential = current_credential();
  if (!credential) return fail(UserError::NoCachedCredentials);
  const auto reply = renew_tokens(*credential);
  if (!reply) {
    const UserError& error = reply.error();
    // A refresh token that is refused might as well have run out.
    const bool is_void = error.kind == UserError::InvalidCredentials;
    if (refuses_user(error)) end_session(is_void ? UserError::TokenExpired : error);
    return fail(error);
  }
  log.info("User ReActivate resp {}", json::debug(*reply));

  const std::lock_guard lock(ref_->mutex);
  CredentialStore& store = ref_->credential_store;  // the refresh lock has kept the credential in its place
  if (Result taken = set_tokens(*store.value, *reply, runtime_.clock()); !taken) return taken;
  if (const auto saved = store.save(); !saved) return fail({UserError::KeychainError, saved.error().text});
  return {};
}

// A login that is refused has no session to end; it only fails.
void UserV2::end_session(const UserError& reason) const {
  if (is_activated()) request_deactivation(reason);
}

// Only the runtime's shut-down cancels the request: when it arrives, the server may retire the old refresh
// token.
Expected<UserActivateResponse, UserError> UserV2::renew_tokens(const UserCredential& credential) const {
  if (!can_be_renewed(credential)) {
    log.error("No valid refresh token available, need to re-authenticate");
    return fail(UserError::TokenExpired);
  }
  return api_.request<UserActivateResponse>(
      {.endpoint = V2Endpoint::Reauthenticate, .token = credential.refresh_token->text()},
      runtime_.shutdown_token(), UserReActivateRequest{credential.group_id, credential.user_id});
}

bool UserV2::can_be_renewed(const UserCredential& credential) const {
  return credential.refresh_token && !credential.refresh_token->is_expired(runtime_.clock());
}

std::optional<UserCredential> UserV2::current_credential() const {
  const std::lock_guard lock(ref_->mutex);
  return ref_->credential_store.value;
}

Expected<void, UserError> set_tokens(UserCredential& credential, const UserActivateResponse& reply,
                                     const tasks::Clock& clock) {
  auto access_token = auth_token::AuthToken::jwt(reply.access_token);
  if (!access_token) return fail({UserError::AuthToken, access_token.error()});
  credential.set_access_token(std::move(*access_token), clock);
  auto refresh_token = auth_token::AuthToken::jwt(reply.refresh_token);
  if (!refresh_token) return fail({UserError::AuthToken, refresh_token.error()});
  credential.refresh_token = std::move(*refresh_token);
  return {};
}

}  // namespace talvo_sdk::user::v2
