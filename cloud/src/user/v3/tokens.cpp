// The life of the access token: when it is renewed, and how.
#include "user/client/refusal.h"
#include "user/v3/log.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::AuthenticationMechanism;

}  // namespace

bool UserV3::should_refresh_token() const {
  const std::lock_guard lock(ref_->mutex);
  return is_due_for_renewal(ref_->credential_store.value, runtime_.clock(), log);
}

UserV3::Result UserV3::ensure_valid_token(const std::stop_token& stop) {
  return ref_->refresh_lock.renew_if_due([this] { return should_refresh_token(); },
                                         [this] { return refresh_access_token(); }, stop);
}

Expected<std::string, UserError> UserV3::get_access_token(const std::stop_token& stop) {
  return ensure_valid_token(stop).and_then([this] { return current_access_token(); });
}

Expected<std::string, UserError> UserV3::current_access_token() const {
  const std::lock_guard lock(ref_->mutex);
  const auto& credential = ref_->credential_store.value;
  if (!credential) return fail({UserError::UnknownError, "No credential available"});
  return credential->access_token.text();
}

Expected<Authorization, UserError> UserV3::authorize(const std::stop_token& stop) {
  if (const Result valid = ensure_valid_token(stop); !valid) {
    log.error("Failed to refresh token: {}", valid.error().text());
    return fail(valid.error());
  }
  const std::lock_guard lock(ref_->mutex);
  const auto& credential = ref_->credential_store.value;
  if (!credential) return not_authenticated();
  return Authorization{credential->group_id, ref_->endpoint_id, credential->authentication_mechanism,
                       credential->access_token.text(), ref_->session};
}

void set_tokens(UserCredential& credential, const IssuedTokens& tokens, const tasks::Clock& clock) {
  credential.set_access_token(tokens.access_token, clock);
  credential.refresh_token.reset();
  if (!tokens.refresh_token.empty()) {
    credential.refresh_token =
        auth_token::OpaqueToken::from_datetime(tokens.refresh_token, tokens.refresh_token_expires_at);
  }
}

// ---- The renewal, with the refresh lock held

UserV3::Result UserV3::refresh_access_token() {
  log.info("Refreshing access token");
  std::unique_lock lock(ref_->mutex);
  const std::optional<UserCredential> credential = ref_->credential_store.value;
  const std::string api_key = ref_->api_key;
  const std::uint64_t session = ref_->session;
  lock.unlock();

  if (!credential) return fail(UserError::NoCachedCredentials);
  const auto tokens = renew_tokens(*credential, api_key);
  if (!tokens) {
    if (refuses_user(tokens.error())) end_session(tokens.error(), session);
    return fail(tokens.error());
  }
  state_manager_.set_bearer_token(tokens->access_token);
  ref_->endpoint_telemetry.set_bearer_token(tokens->access_token);

  lock.lock();
  // The refresh lock has kept the credential in its place.
  set_tokens(*ref_->credential_store.value, *tokens, runtime_.clock());
  const auto saved = ref_->credential_store.save();
  lock.unlock();
  if (!saved) return fail({UserError::KeychainError, saved.error().text});
  notify_portal_auth();
  return {};
}

// Only the runtime's shut-down cancels these requests: when one arrives, the server retires the old refresh
// token.
Expected<IssuedTokens, UserError> UserV3::renew_tokens(const UserCredential& credential,
                                                       const std::string& api_key) const {
  if (credential.refresh_token && credential.refresh_token->is_expired(runtime_.clock())) {
    log.error("Refresh token has expired, need to re-authenticate");
    return fail(UserError::TokenExpired);
  }
  const std::string refresh_token = credential.refresh_token ? credential.refresh_token->text() : "";
  switch (credential.authentication_mechanism) {
    case AuthenticationMechanism::SingleSignOn:
    case AuthenticationMechanism::Google:
      return oauth2_token_refresh(refresh_token);
    case AuthenticationMechanism::ApiKey:
      return api_key_token_refresh(api_key);
    default:
      return request_identity<TokenRefreshResponse>(
          IdentityEndpoint::UakRefresh, UakTokenRefreshRequest{refresh_token}, runtime_.shutdown_token());
  }
}

Expected<IssuedTokens, UserError> UserV3::oauth2_token_refresh(const std::string& refresh_token) const {
  auto reply = request_identity<TokenRefreshResponse>(
      IdentityEndpoint::Token, oauth2_refresh_form(refresh_token), runtime_.shutdown_token());
  if (reply) log.info("OAuth2 Token Refresh response: {}", json::debug(*reply));
  return reply;
}

// Another login with the key that is kept in memory. When the key is refused, the user has to log in again.
// Whatever else goes wrong may pass, and keeps its own error.
Expected<IssuedTokens, UserError> UserV3::api_key_token_refresh(const std::string& api_key) const {
  const auto login_required = [](const UserError& refusal) {
    return fail({UserError::AuthenticationRequired, refusal.text()});
  };
  if (api_key.empty()) return login_required(UserError::EmptyCredentials);
  auto reply = request_identity<ApiKeyLoginResponse>(IdentityEndpoint::ApiKeyLogin,
                                                     ApiKeyLoginRequest{api_key}, runtime_.shutdown_token());
  if (!reply && reply.error().refusal >= UserError::Refusal::Certain) return login_required(reply.error());
  if (!reply) return fail(reply.error());
  log.info("API key token refresh succeeded");
  return IssuedTokens{.access_token = std::move(reply->access_token)};
}

// ---- Refusals

// Nothing happens once the user has logged out, for by now another may be there. A login that is refused has no
// session to end; it only fails.
void UserV3::end_session(const UserError& reason, std::uint64_t session) const {
  const std::lock_guard lock(ref_->mutex);  // while posting too: a logout has to come before or after this
  if (ref_->session != session || !is_activated()) return;
  if (reason.kind == UserError::GroupMigrated) return group_migrated();
  request_deactivation(reason);
}

// Whether these are still the user and the token. Runs with the mutex held.
bool UserV3::is_current(const Authorization& authorization) const {
  const auto& credential = ref_->credential_store.value;
  return credential && credential->access_token.text() == authorization.access_token;
}

// What it means that the account service calls the session over. When only the access token has expired, the next call
// renews it. When it has been renewed meanwhile, the old one had to be refused.
void UserV3::heed_refusal(const UserError& refusal, const Authorization& refused) const {
  std::unique_lock lock(ref_->mutex);
  if (!is_current(refused)) return;
  if (refusal.kind == UserError::TokenExpired)
    return ref_->credential_store.value->expire_access_token(runtime_.clock());
  lock.unlock();
  end_session(refusal, refused.session);
}

// Whether there is anything to renew the access token with. Runs with the mutex held.
bool UserV3::can_be_renewed(const UserCredential& credential) const {
  if (credential.authentication_mechanism == AuthenticationMechanism::ApiKey) return !ref_->api_key.empty();
  return credential.refresh_token && !credential.refresh_token->is_expired(runtime_.clock());
}

// After a refusal that may be a gateway's, or about something else in the request. The renewal of the token asks for
// nothing but the user, and ends the session when it is refused. When it fails otherwise, or can't be tried, the old token
// still holds. Returns whether the user has been judged, or can't be.
bool UserV3::confirm_user(const Authorization& refused, const std::stop_token& stop) {
  const auto is_due = [&] {
    const std::lock_guard lock(ref_->mutex);
    return is_current(refused) && can_be_renewed(*ref_->credential_store.value);
  };
  const Result renewed = ref_->refresh_lock.renew_if_due(
      is_due, [this] { return refresh_access_token(); }, stop);
  return renewed || refuses_user(renewed.error());
}

}  // namespace talvo_sdk::user::v3
