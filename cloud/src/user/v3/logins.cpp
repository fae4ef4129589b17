// The ways to log in, and what every login does once the tokens are there.
#include "user/v3/log.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"
#include "utils/json/json.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::AuthenticationMechanism;

}  // namespace

// ---- Before a login

Expected<types::structs::InstallerIdVerifyEventData, UserError> UserV3::installer_id_verify_inner(
    const std::string& installer_id, const std::stop_token& stop) {
  const auto reply = request<InstallerIdVerifyResponse>({ApiEndpoint::InstallerVerify, {installer_id}}, stop);
  if (!reply) return fail(reply.error());
  log.info("InstallerId resp {}", json::debug(*reply));

  const InstallerIdVerifyData& data = reply->data;
  {
    const std::lock_guard lock(ref_->mutex);
    ref_->installer_data = data;
  }
  types::structs::InstallerIdVerifyEventData outcome{{.success = data.status == Status::Active}};
  outcome.installer_id = data.installer_id;
  outcome.group_id = data.group_id;
  outcome.app_config = data.app_config;
  outcome.status = static_cast<std::uint8_t>(system_info_->user.profile_type);
  return outcome;
}

UserV3::Result UserV3::send_email_passcode_inner(const std::string& email, const std::stop_token& stop) {
  if (email.empty()) {
    log.error("Empty Email provided");
    return fail(UserError::EmailNotProvided);
  }
  auto reply = request<SendEmailPasscodeResponse>({ApiEndpoint::SendEmailPasscode},
                                                  SendEmailPasscodeRequest{email}, stop);
  if (!reply) return fail(reply.error());
  log.info("SendPasscode resp {}", json::debug(*reply));
  const std::lock_guard lock(ref_->mutex);
  ref_->email_otp_details = std::move(reply->data);
  return {};
}

// ---- Logins

UserV3::Activation UserV3::activate_user_inner(const std::string& group_id, const std::string& user_id,
                                               bool force, const std::stop_token& stop,
                                               const std::function<void()>& on_authenticated) {
  const std::string group = text::to_upper(text::trim(group_id));
  const std::string user = text::trim(user_id);
  if (group.empty() || user.empty() || group.find('-') != group.npos) {
    return fail(UserError::EmptyCredentials);
  }
  const UakAuthenticateRequest body{.app_version = system_info_->app_version.to_string(),
                                    .machine_name = system_info_->machine.name,
                                    .group_id = group,
                                    .user_id = user,
                                    .force = force};
  const auto reply = request<AuthenticateResponse>({ApiEndpoint::Authenticate}, body, stop);
  if (!reply) return fail(reply.error());
  log.info("UserActivate resp {}", json::debug(*reply));
  on_authenticated();
  return log_in({.authentication_mechanism = AuthenticationMechanism::UserActivationKey,
                 .user_id = user,
                 .group_id = group},
                reply->data, stop);
}

UserV3::Activation UserV3::auto_activate_user_inner(bool force, const std::stop_token& stop) {
  const auto installation = installer_data();
  if (!installation) return fail(installation.error());
  const auto& [domain_name, user_name, profile_type] = system_info_->user;
  if (user_name.empty() || domain_name.empty()) {
    log.error("user_name or sys_domain_name is empty. user_name: '{}', domain_name: '{}'", user_name,
              domain_name);
    return fail(UserError::EmptyCredentials);
  }
  const AutoActivateRequest body{.user_id = user_name + "_" + domain_name,
                                 .sys_user_name = user_name,
                                 .sys_domain_name = domain_name,
                                 .installer_id = installation->installer_id,
                                 .force = force};
  const auto reply = request<AuthenticateResponse>({ApiEndpoint::AutoActivation}, body, stop);
  if (!reply) return fail(reply.error());
  log.info("Auto-activation API response received successfully. Response: {}", json::debug(*reply));
  return log_in({.authentication_mechanism = AuthenticationMechanism::AutoProvisioning,
                 .user_id = body.user_id,
                 .group_id = installation->group_id},
                reply->data, stop);
}

UserV3::Activation UserV3::verify_email_passcode_inner(const std::string& passcode, bool force,
                                                       const std::stop_token& stop) {
  if (passcode.empty()) {
    log.error("Empty Passcode provided");
    return fail(UserError::EmptyPasscode);
  }
  const auto installation = installer_data();
  if (!installation) return fail(installation.error());
  std::unique_lock lock(ref_->mutex);
  const auto sent = ref_->email_otp_details;
  lock.unlock();
  if (!sent) {
    log.error("No Email Otp details present");
    return fail(UserError::EmailNotProvided);
  }

  const VerifyEmailPasscodeRequest body{.email = sent->email,
                                        .flow_id = sent->flow_id,
                                        .installer_id = installation->installer_id,
                                        .code = passcode,
                                        .force = force};
  const auto reply = request<VerifyEmailPasscodeResponse>({ApiEndpoint::VerifyEmailPasscode}, body, stop);
  if (!reply) return fail(reply.error());
  log.info("VerifyPasscode resp {}", json::debug(*reply));
  const VerifyEmailPasscodeResponseData& data = reply->data;
  return log_in({.authentication_mechanism = AuthenticationMechanism::EmailOtp,
                 .user_id = data.user.user_id,
                 .email = data.user.email,
                 .group_id = data.group_id,
                 .account_id = data.account_id},
                data, stop);
}

UserV3::Activation UserV3::oauth2_authenticate_inner(const types::structs::OAuth2Config& config,
                                                     const std::stop_token& stop) {
  const auto reply =
      request_identity<OAuth2TokenResponse>(IdentityEndpoint::Token, oauth2_login_form(config), stop);
  if (!reply) return fail(reply.error());
  log.info("User OAuth2 Token response: {}", json::debug(*reply));
  // The other ids come with the endpoint's details.
  return log_in(
      {.authentication_mechanism = config.mechanism, .email = reply->id_token.claims.email.value_or("")},
      *reply, stop);
}

UserV3::Activation UserV3::activate_api_key_inner(const std::string& api_key, const std::stop_token& stop) {
  const std::string key = text::trim(api_key);
  if (key.empty()) return fail(UserError::EmptyCredentials);
  const auto reply =
      request_identity<ApiKeyLoginResponse>(IdentityEndpoint::ApiKeyLogin, ApiKeyLoginRequest{key}, stop);
  if (!reply) return fail(reply.error());
  log.info("User API key login response: {}", json::debug(*reply));
  return log_in({.authentication_mechanism = AuthenticationMechanism::ApiKey,
                 .user_id = reply->user_id,
                 .group_id = reply->group_id},
                {.access_token = reply->access_token}, stop, key);
}

UserV3::Activation UserV3::cached_activate_user_inner(const std::stop_token& stop) {
  log.info("Attempting to activate from cached credentials");
  if (const Result loaded = load_credential(); !loaded) return fail(loaded.error());
  return begin_session(stop);
}

// ---- Steps

Expected<InstallerIdVerifyData, UserError> UserV3::installer_data() const {
  const std::lock_guard lock(ref_->mutex);
  if (ref_->installer_data) return *ref_->installer_data;
  log.error("No Installer Id present");
  return fail(UserError::InvalidInstallerId);
}

UserV3::Activation UserV3::log_in(UserCredential credential, const IssuedTokens& tokens,
                                  const std::stop_token& stop, const std::string& api_key) {
  const auto& endpoint_id = tokens.access_token.claims.sub;
  if (!endpoint_id) return fail(UserError::InvalidToken);
  credential.environment = environment_;
  set_tokens(credential, tokens, runtime_.clock());
  {
    const std::lock_guard no_renewal(ref_->refresh_lock);
    const std::lock_guard lock(ref_->mutex);
    ref_->credential_store.value = std::move(credential);
    if (const auto saved = ref_->credential_store.save(); !saved) {
      return fail({UserError::KeychainError, saved.error().text});
    }
    ref_->endpoint_id = *endpoint_id;
    ref_->api_key = api_key;
    ref_->email_otp_details.reset();
  }
  return begin_session(stop);
}

UserV3::Result UserV3::load_credential() {
  const std::lock_guard no_renewal(ref_->refresh_lock);
  const std::lock_guard lock(ref_->mutex);
  log.info("Loading credential from keychain");
  CredentialStore& store = ref_->credential_store;
  const std::string own_token = store.value ? store.value->access_token.text() : "";
  if (const auto loaded = store.load(); !loaded) {
    if (!loaded.error().no_entry) return fail({UserError::UnknownError, loaded.error().text});
    log.error("No cached credentials found");
    return fail(UserError::NoCachedCredentials);
  }
  const UserCredential& credential = *store.value;
  // Another SDK of this process may have logged in since. The key kept here belongs to somebody else then.
  if (credential.access_token.text() != own_token) ref_->api_key.clear();
  if (credential.environment != environment_) {
    log.warn("Environment mismatch - cached: {}, current: {}", json::debug(credential.environment),
             json::debug(environment_));
  }
  // An access token can be renewed as long as the refresh token lives.
  if (credential.refresh_token.value_or(credential.access_token).is_expired(runtime_.clock())) {
    log.error("Session expired, re-authentication required");
    if (const auto cleared = store.clear(); !cleared) {
      return fail({UserError::KeychainError, cleared.error().text});
    }
    return fail(UserError::TokenExpired);
  }
  const auto* const token = std::get_if<auth_token::JwtToken>(&credential.access_token.token);
  if (!token || !token->claims.sub) return fail(UserError::InvalidToken);
  ref_->endpoint_id = *token->claims.sub;
  return {};
}

UserV3::Activation UserV3::begin_session(const std::stop_token& stop) {
  if (const Result fetched = fetch_all_user_data(stop); !fetched) return fail(fetched.error());
  const bool same_group = report_voice(stop);
  Activation activation = get_activation_data();
  if (!activation) return activation;
  configure_state_after_activation(activation->user, activation->group, activation->settings, stop);
  if (stop.stop_requested()) return stopped();
  if (!start_heartbeat()) {
    // The service would end the session later, perhaps during a call.
    reset_state();
    return fail({UserError::UnknownError, "No thread for the heartbeat"});
  }
  if (!same_group) group_migrated();  // last: the logout that follows would stop the login
  return activation;
}

}  // namespace talvo_sdk::user::v3
