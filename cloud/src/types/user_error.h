// Why something could not be done for the user. All work on accounts ends in one of these when it fails, and
// the host is told its text and its category.
//
//   return fail(UserError::SessionExpired);
//   return fail({UserError::UnknownError, "Not authenticated"});
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "types/events.h"
#include "utils/expected.h"

namespace talvo_sdk::json {
struct DebugText;
}

namespace talvo_sdk::user {

struct UserError {
  enum Kind : std::uint8_t {
    UserDisabled,
    UnAuthorized,
    SessionExpired,
    SessionExists,
    InvalidCredentials,  // detail: mostly none
    ServerDown,
    ServerUnreachable,
    BadRequest,
    AuthenticationMechanismMismatch,  // detail: the service's text
    DomainBlacklisted,
    InvalidEmail,
    PortalUserExists,
    EmptyPasscode,
    InvalidPasscode,
    MaxRetriesExceeded,
    UserCreationFailed,
    OnboardingExists,
    GroupMigrated,
    NotDomainJoined,
    NoCachedCredentials,
    TokenExpired,
    InvalidGrant,
    AuthenticationRequired,  // detail: the service's text
    InvalidToken,
    InvalidInstallerId,
    EmptyCredentials,
    EnvironmentMismatch,
    EmailNotProvided,
    Sha256ValidationFailed,  // detail: the file
    Sha256DecodeFailed,      // detail: what is wrong
    // Errors from below. The detail is their text.
    AuthToken,
    Http,
    Io,
    Serde,
    KeychainError,
    ZipUtilError,
    UnknownError,  // detail: anything
  };

  // Whether a service has refused the user, as far as its reply shows it.
  enum class Refusal : std::uint8_t {
    None,      // no service has replied
    Outage,    // it has failed, or a gateway has replied in its place
    Doubtful,  // a gateway may have replied, and the kind tells nothing of the user
    Certain,   // for the reason that the kind tells
  };

  UserError(Kind kind, std::string detail = {}) : kind(kind), detail(std::move(detail)) {}

  // For the log. The host gets its text from user_error_to_sdk_result().
  std::string text() const;

  // Whether the host is told the same.
  bool operator==(const UserError& other) const {
    return kind == other.kind && detail == other.detail && unmasked_detail == other.unmasked_detail;
  }

  Kind kind;
  std::string detail;
  // Where a service's words repeat the request, `detail` is masked. This is what the service said.
  std::optional<std::string> unmasked_detail;
  Refusal refusal = Refusal::None;
};

inline Unexpected<UserError> fail(UserError error) {
  return Unexpected<UserError>(std::move(error));
}

// For operations whose stop token has fired.
inline Unexpected<UserError> stopped() {
  return fail({UserError::UnknownError, "Stopped"});
}

// For operations that need a user while there is none.
inline Unexpected<UserError> not_authenticated() {
  return fail({UserError::UnknownError, "Not authenticated"});
}

void write_debug(json::DebugText& out, const UserError& error);

// The failed outcome that tells the host of this error.
types::structs::SdkResult user_error_to_sdk_result(const UserError& error);

// What an HTTP status means where the reply's body tells nothing better.
UserError map_http_to_user_error(int status);

}  // namespace talvo_sdk::user
