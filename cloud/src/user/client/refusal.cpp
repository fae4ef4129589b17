// See refusal.h.
#include "user/client/refusal.h"

#include "user/client/error_response.h"
#include "utils/text/http_status.h"

namespace talvo_sdk::user {
namespace {

using Refusal = UserError::Refusal;

// By the reason in the reply. A service may say there, with any status, that it has failed. A gateway that answers in
// its place gives no reason, or one in another form, or repeats the status. One that finds no way to the service may
// put its own words into the identity service's form.
Refusal refusal_by_reason(const http::HttpClientError& error) {
  if (const auto response = json::read<ErrorResponse>(error.detail))
    return response->error_code == "SERVER_ERROR" ? Refusal::Outage : Refusal::Certain;
  const auto response = json::read<OAuth2ErrorResponse>(error.detail);
  if (!response || response->error == text::reason_phrase(error.status)) return Refusal::None;
  if (response->error == "server_error" || response->error == "temporarily_unavailable")
    return Refusal::Outage;
  const bool has_judged = error.status == 400 || error.status == 401 || error.status == 403;
  return has_judged || response->error == "invalid_grant" ? Refusal::Certain : Refusal::None;
}

}  // namespace

Refusal refusal_of(const http::HttpClientError& error, bool holds_only_credential) {
  const int status = error.status;
  if (status == 408 || status == 429 || status >= 500 || error.is_page()) return Refusal::Outage;
  const Refusal by_reason = refusal_by_reason(error);
  if (by_reason != Refusal::None) return by_reason;
  if (status == 401) return Refusal::Certain;
  if (status != 400 && status != 403) return Refusal::Outage;
  return holds_only_credential && error.detail.empty() ? Refusal::Certain : Refusal::Doubtful;
}

bool says_session_is_over(const UserError& error) {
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
