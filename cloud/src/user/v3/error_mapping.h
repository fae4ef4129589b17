// What a failed call to the account service or the identity service means for the user.
#pragma once

#include <string>

#include "types/user_error.h"
#include "utils/http/http_client_error.h"

namespace talvo_sdk::user::v3 {

// `holds_only_credential`: see refusal.h.
UserError map_to_user_error(const http::HttpClientError& error, bool holds_only_credential);

// The error code in the reply's body decides. Without one the status does.
UserError map_v3_http_error(int status, const std::string& body, const http::Words& request = {});

}  // namespace talvo_sdk::user::v3
