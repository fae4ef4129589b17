// The services' error bodies and the meaning of their codes.
#include "user/v3/error_mapping.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "user/client/error_response.h"
#include "user/client/refusal.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

constexpr struct {
  std::string_view code;
  UserError::Kind meaning;
} kErrorCodes[] = {
    {"INSTALLERID_NOT_FOUND", UserError::InvalidInstallerId},
    {"GROUP_MIGRATED", UserError::GroupMigrated},
    {"BUSINESS_RULE_VIOLATION", UserError::AuthenticationMechanismMismatch},
    {"SESSION_EXISTS", UserError::SessionExists},
    {"UNAUTHORIZED", UserError::SessionExpired},
    {"SESSION_VALIDATION_ERROR", UserError::SessionExpired},
    {"USER_DISABLED", UserError::UserDisabled},
    {"BAD_REQUEST", UserError::BadRequest},
    {"PORTAL_USER_EXISTS", UserError::PortalUserExists},
    {"DOMAIN_BLACKLISTED", UserError::DomainBlacklisted},
    {"INVALID_EMAIL", UserError::InvalidEmail},
    {"INVALID_PASSCODE", UserError::InvalidPasscode},
    {"MAX_RETRIES_EXCEEDED", UserError::MaxRetriesExceeded},
    {"AUTHN_USER_CREATION_FAILED", UserError::UserCreationFailed},
    {"ONBOARDING_EXISTS", UserError::OnboardingExists},
    {"TOKEN_EXPIRED", UserError::TokenExpired},
    {"INVALID_REFRESH_TOKEN", UserError::TokenExpired},
    {"TOKEN_FAMILY_REVOKED", UserError::TokenExpired},
    {"SERVER_ERROR", UserError::ServerDown},
    {"invalid_grant", UserError::InvalidGrant},
    {"AUTHENTICATION_REQUIRED", UserError::AuthenticationRequired},
    {"GROUP_NOT_FOUND", UserError::InvalidCredentials},
    {"VALIDATION_ERROR", UserError::InvalidCredentials},
    {"NOT_FOUND", UserError::InvalidCredentials},
};

UserError quoting(UserError::Kind kind, const std::string& introduction, const std::string& quotation,
                  const http::Words& request) {
  UserError error(kind, introduction + http::without_request(quotation, request));
  if (error.detail != introduction + quotation) error.unmasked_detail = introduction + quotation;
  return error;
}

// Of a failing server this tells no more than its status does.
UserError unknown_error(int status, const std::string& introduction, const std::string& quotation,
                        const http::Words& request) {
  if (status >= 500) return map_http_to_user_error(status);
  return quoting(UserError::UnknownError, introduction, quotation, request);
}

UserError meaning_of(const ErrorResponse& response, int status, const http::Words& request) {
  const auto* const known =
      std::ranges::find_if(kErrorCodes, [&](const auto& entry) { return entry.code == response.error_code; });
  if (known == std::end(kErrorCodes))
    return unknown_error(status, "Unrecognized error code from backend", "", request);
  // These two show the user what the service says.
  const bool tells_more = known->meaning == UserError::AuthenticationMechanismMismatch ||
                          known->meaning == UserError::AuthenticationRequired;
  return quoting(known->meaning, "", tells_more ? response.message : "", request);
}

}  // namespace

UserError map_v3_http_error(int status, const std::string& body, const http::Words& request) {
  if (const auto response = json::read<ErrorResponse>(body)) return meaning_of(*response, status, request);
  if (const auto response = json::read<OAuth2ErrorResponse>(body)) {
    if (response->error == "invalid_grant") return UserError::InvalidGrant;
    return unknown_error(status, "Unrecognized OAuth2 error: ", response->error_description, request);
  }
  return map_http_to_user_error(status);
}

UserError map_to_user_error(const http::HttpClientError& error, bool holds_only_credential) {
  if (error.kind == http::HttpClientError::Kind::HttpError) {
    UserError refusal = map_v3_http_error(error.status, error.detail, error.request_words);
    refusal.refusal = refusal_of(error, holds_only_credential);
    return refusal;
  }
  if (error.is_unreachable()) return UserError::ServerUnreachable;
  return {UserError::UnknownError, error.text()};
}

}  // namespace talvo_sdk::user::v3
