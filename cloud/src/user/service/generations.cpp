// Which generation of the account service a user belongs to. Nobody tells the SDK, so it asks the current one
// first, and the older one when the user may be unknown to the first.
#include <fmt/format.h>

#include "user/service/log.h"
#include "user/service/user_service.h"

namespace talvo_sdk::user {
namespace {

using types::enums::AuthenticationMechanism;

// Every other refusal shows that the current service knows the user.
bool may_be_older_user(const UserError& refusal) {
  return refusal.kind == UserError::InvalidCredentials || refusal.kind == UserError::ServerDown ||
         refusal.kind == UserError::ServerUnreachable || refusal.kind == UserError::UnknownError;
}

// These are faults of the credential, which both clients would find.
bool is_without_usable_credential(const UserError& error) {
  return error.kind == UserError::NoCachedCredentials || error.kind == UserError::TokenExpired ||
         error.kind == UserError::KeychainError;
}

// The older service's error counts only where that service knows the user. A mistyped id must not read
// "unreachable" just because no older service runs. The log keeps it: the fault may lie on this machine.
Unexpected<UserError> failure_of_both(const UserError& current, const UserError& older,
                                      bool older_has_answered, const std::stop_token& stop) {
  if (stop.stop_requested()) return stopped();
  if (older_has_answered && older.kind != UserError::InvalidCredentials) return fail(older);
  log.warn("The fall-back to the older account service has failed too: {}", older.text());
  if (current.kind == UserError::InvalidCredentials && older.kind == UserError::Io) {
    // The older service could not be asked, and may know the user after all.
    return fail({current.kind, fmt::format(" (an older account needs models_dir: {})", older.text())});
  }
  return fail(current);
}

bool has_older_credential(const std::string& user_name) {
  CredentialStore store = credential_store(user_name);
  return store.load() && store.value->compat_version == UserCredential::kOlderService;
}

}  // namespace

// The user may have changed the network since the last request, by a VPN for instance, and nobody tells the SDK. So
// neither a login nor a logout relies on a connection from before.
void UserService::close_idle_connections() const {
  client_.close_idle_connections();
  older_client_.close_idle_connections();
}

UserService::Verification UserService::verify_installer(const std::string& installer_id,
                                                        const std::stop_token& stop) {
  close_idle_connections();
  Verification current = client_.installer_id_verify_inner(installer_id, stop);
  if (current && current->success) verified_by_ = PortalVersion::Current;
  if (current || stop.stop_requested()) return current;

  Verification older = older_client_.installer_id_verify_inner(installer_id, stop);
  if (older && older->success) verified_by_ = PortalVersion::Older;
  if (older) return older;
  return failure_of_both(current.error(), older.error(), older.error().kind != UserError::ServerUnreachable,
                         stop);
}

// ---- Logins

UserService::Attempt UserService::log_in_by_key(const std::string& group_id, const std::string& user_id,
                                                bool force, const std::stop_token& stop) {
  bool is_known = false;
  Attempt current =
      of_current(client_.activate_user_inner(group_id, user_id, force, stop, [&] { is_known = true; }));
  if (current || is_known || stop.stop_requested() || !may_be_older_user(current.error())) return current;

  bool has_answered = false;
  Attempt older = of_older(older_client_.activate_user_inner(group_id, user_id,
                                                             AuthenticationMechanism::UserActivationKey,
                                                             force, stop, [&] { has_answered = true; }));
  if (older) return older;
  return failure_of_both(current.error(), older.error(), has_answered, stop);
}

// The user of an older credential may have been moved to the current service since.
UserService::Attempt UserService::log_in_from_cache(const std::stop_token& stop) {
  log.info("cached_activate_user — checking credential compat_version");
  const bool is_older = has_older_credential(system_info_->user.user_name);
  Attempt current = of_current(client_.cached_activate_user_inner(stop));
  if (current || !is_older || stop.stop_requested() || is_without_usable_credential(current.error()))
    return current;
  return of_older(older_client_.cached_activate_user_inner(stop));
}

UserService::Attempt UserService::log_in_automatically(bool force, const std::stop_token& stop) {
  if (verified_by_ != PortalVersion::Older) return of_current(client_.auto_activate_user_inner(force, stop));
  return of_older(
      older_client_.activate_user_inner("", "", AuthenticationMechanism::AutoProvisioning, force, stop));
}

// A login that has failed may have got far enough to name its user to the dashboard service.
UserService::Attempt UserService::of_current(Activation activation) const {
  if (activation) return LoggedIn{PortalVersion::Current, std::move(*activation)};
  post(messaging::Messages::PortalAuthUpdate());
  return fail(activation.error());
}

UserService::Attempt UserService::of_older(Activation activation) {
  if (activation) return LoggedIn{PortalVersion::Older, std::move(*activation)};
  return fail(activation.error());
}

void UserService::set_active(PortalVersion version) {
  client_.set_is_activated(version == PortalVersion::Current);
  older_client_.set_is_activated(version == PortalVersion::Older);
  active_ = version;
  if (version == PortalVersion::Current) older_client_.discard_preflight();
}

// ---- Logout

// Without a user it goes to the current client: a login that it has stopped may have left the endpoint logged in.
UserService::Result UserService::log_out(const UserError& reason, const std::stop_token& stop) {
  close_idle_connections();
  const auto on_logged_out = [this] { set_active(PortalVersion::None); };
  if (active_ == PortalVersion::Older)
    return older_client_.deactivate_user_inner(reason, on_logged_out, stop);
  return client_.deactivate_user_inner(reason, on_logged_out, stop);
}

}  // namespace talvo_sdk::user
