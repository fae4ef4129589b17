// See refusal.h.
#include "user/client/refusal.h"

#include "user/client/error_response.h"
#include "utils/text/http_status.h"

namespace talvo_sdk::user {
namespace {

using Refusal = UserError::Refusal;

// A service may say with any status that it has failed.
bool has_failed(const http::HttpClientError& error) {
  if (error.status == 408 || error.status == 429 || error.status >= 500) return true;
  if (const auto response = json::read<ErrorResponse>(error.detail))
    return response->error_code == "SERVER_ERROR";
  const auto response = json::read<OAuth2ErrorResponse>(error.detail);
  return response && (response->error == "server_error" || response->error == "temporarily_unavailable");
}

// A gateway that answers in the service's place gives no reason, or one in another form, or repeats the status.
bool gives_reason(const http::HttpClientError& error) {
  if (json::read<ErrorResponse>(error.detail)) return true;
  const auto response = json::read<OAuth2ErrorResponse>(error.detail);
  return response && response->error != text::reason_phrase(error.status);
}

}  // namespace

Refusal refusal_of(const http::HttpClientError& error, bool holds_only_credential) {
  if (has_failed(error) || error.is_page()) return Refusal::Outage;
  if (error.status == 401) return Refusal::Unauthorized;
  if (gives_reason(error)) return Refusal::Certain;
  if (error.status != 400 && error.status != 403) return Refusal::Outage;
  return holds_only_credential && error.detail.empty() ? Refusal::Certain : Refusal::Doubtful;
}

bool says_session_is_over(const UserError& error) {
  if (error.refusal == Refusal::Unauthorized) return true;
  if (error.refusal == Refusal::Outage || error.refusal == Refusal::Doubtful) return false;
  switch (error.kind) {
    case UserError::UserDisabled:
    case UserError::SessionExpired:
    case UserError::SessionExists:
    case UserError::GroupMigrated:
    case UserError::TokenExpired:
    case UserError::InvalidGrant:
    case UserError::AuthenticationRequired:
      return true;
    default:
      return false;
  }
}

}  // namespace talvo_sdk::user
