// What it means for a session that a service has refused a request. It is the same however the user has logged in:
//   - the session is over when the service says so, whatever it was asked;
//   - and when it refuses a request that holds nothing but the user's credential, for any reason of its own.
// An outage ends no session, nor does a gateway that answers in the service's place.
#pragma once

#include "types/user_error.h"
#include "utils/http/http_client_error.h"

namespace talvo_sdk::user {

// How clearly the reply refuses the user. A bare 400 or 403 may mean that something else in the request is wrong, unless
// that `holds_only_credential`.
UserError::Refusal refusal_of(const http::HttpClientError& error, bool holds_only_credential);

bool says_session_is_over(const UserError& error);
// For requests that hold only the user's credential, and for what a logged-in user may do.
inline bool refuses_user(const UserError& error) {
  return error.refusal >= UserError::Refusal::Certain || says_session_is_over(error);
}

}  // namespace talvo_sdk::user
