// See refusal.h.
#include "user/client/refusal.h"

namespace talvo_sdk::user {

using Refusal = UserError::Refusal;

Refusal refusal_by_status(const http::HttpClientError& error, bool holds_only_credential) {
  const bool may_refuse = error.status == 400 || error.status == 401 || error.status == 403;
  if (!may_refuse) return Refusal::None;
  if (error.status == 401 && !error.is_page()) return Refusal::Certain;
  return holds_only_credential && error.detail.empty() ? Refusal::Certain : Refusal::Doubtful;
}

bool says_session_is_over(const UserError& error) {
  if (error.refusal == Refusal::Doubtful) return false;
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
