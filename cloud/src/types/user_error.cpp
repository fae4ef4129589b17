// One table tells the text and the category of each error.
#include "types/user_error.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include <fmt/format.h>

#include "utils/json/json.h"
#include "utils/text/http_status.h"

namespace talvo_sdk::user {
namespace {

using types::enums::SdkErrorKind;

struct Entry {
  UserError::Kind kind;
  std::string_view text;  // "{}" stands for the detail
  SdkErrorKind category = SdkErrorKind::UnknownFailure;
};

constexpr Entry kErrors[] = {
    {UserError::UserDisabled, "User Disabled", SdkErrorKind::UserDisabled},
    {UserError::UnAuthorized, "User Not Authorized", SdkErrorKind::UnAuthorized},
    {UserError::SessionExpired, "Your session has expired, sign in again", SdkErrorKind::SessionExpired},
    {UserError::SessionExists, "User Session Exists", SdkErrorKind::SessionExists},
    {UserError::InvalidCredentials, "Invalid Credentials{}", SdkErrorKind::UserNotFound},
    {UserError::ServerDown, "Server Down", SdkErrorKind::ServerUnreachable},
    {UserError::ServerUnreachable, "Server Unreachable", SdkErrorKind::ServerUnreachable},
    {UserError::BadRequest, "Bad Request", SdkErrorKind::BadRequest},
    {UserError::AuthenticationMechanismMismatch, "{}", SdkErrorKind::AuthenticationMechanismMismatch},
    {UserError::DomainBlacklisted, "Domain Blacklisted", SdkErrorKind::DomainBlacklisted},
    {UserError::InvalidEmail, "Invalid Email", SdkErrorKind::InvalidEmail},
    {UserError::PortalUserExists, "User Already Exists", SdkErrorKind::PortalUserExists},
    {UserError::EmptyPasscode, "Empty Passcode", SdkErrorKind::EmptyPasscode},
    {UserError::InvalidPasscode, "Invalid Passcode", SdkErrorKind::InvalidPasscode},
    {UserError::MaxRetriesExceeded, "Maximum Retries Exceeded", SdkErrorKind::MaxRetriesExceeded},
    {UserError::UserCreationFailed, "User Creation Failed", SdkErrorKind::UserCreationFailed},
    {UserError::OnboardingExists, "Onboarding Form Already Submitted", SdkErrorKind::OnboardingExists},
    {UserError::GroupMigrated, "User Group Has Changed", SdkErrorKind::GroupMigrated},
    {UserError::NotDomainJoined, "Machine Not Joined To A Domain", SdkErrorKind::NotDomainJoined},
    {UserError::NoCachedCredentials, "No cached credentials found", SdkErrorKind::NoCredentials},
    {UserError::TokenExpired, "Token has expired, re-authentication required", SdkErrorKind::TokenExpired},
    {UserError::InvalidGrant, "Invalid Grant", SdkErrorKind::InvalidGrant},
    {UserError::AuthenticationRequired, "{}", SdkErrorKind::AuthenticationFailed},
    {UserError::InvalidToken, "Invalid token", SdkErrorKind::AuthenticationFailed},
    {UserError::AuthToken, "{}", SdkErrorKind::AuthenticationFailed},
    {UserError::InvalidInstallerId, "Installer Id Not Present or Invalid"},
    {UserError::EmptyCredentials, "Credentials are empty or contains '-'"},
    {UserError::EnvironmentMismatch, "Environment Mismatch"},
    {UserError::EmailNotProvided, "No Email provided or send passcode not called before"},
    {UserError::Sha256ValidationFailed, "SHA256 validation failed for file {}"},
    {UserError::Sha256DecodeFailed, "Failed to decode base64 SHA256 hash: {}"},
    {UserError::Http, "{}"},
    {UserError::Io, "{}"},
    {UserError::Serde, "{}"},
    {UserError::KeychainError, "{}"},
    {UserError::ZipUtilError, "{}"},
    {UserError::UnknownError, "Unknown error:'{}' occurred"},
};
static_assert(std::size(kErrors) == UserError::UnknownError + 1);

const Entry& entry(UserError::Kind kind) {
  return *std::ranges::find(kErrors, kind, &Entry::kind);
}

}  // namespace

std::string UserError::text() const {
  return fmt::format(fmt::runtime(entry(kind).text), detail);
}

void write_debug(json::DebugText& out, const UserError& error) {
  write_debug(out, error.text());
}

types::structs::SdkResult user_error_to_sdk_result(const UserError& error) {
  const UserError in_full(error.kind, error.unmasked_detail.value_or(error.detail));
  return {.success = false,
          .error_type = entry(error.kind).category,
          .message = in_full.text(),
          .masked_message = error.unmasked_detail ? error.text() : ""};
}

UserError map_http_to_user_error(int status) {
  switch (status) {
    case 400:
      return UserError::UserDisabled;
    case 401:
      return UserError::SessionExpired;
    case 403:
      return UserError::SessionExists;
    case 404:
      return UserError::InvalidCredentials;
    default:
      break;
  }
  if (status >= 500 && status <= 599) return UserError::ServerDown;
  const std::string_view phrase = text::reason_phrase(status);
  return {UserError::UnknownError, std::string(phrase.empty() ? "Unknown Http Error" : phrase)};
}

}  // namespace talvo_sdk::user
