// What all calls have in common: where they go, and what is logged of a failure.
#include "user/v3/api_client.h"

#include "user/client/http_setup.h"
#include "user/v3/error_mapping.h"
#include "user/v3/log.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {

// Prepares requests to the account service and turns transport failures into user errors, for the
// request templates in the header. Those call prepare first, then send, and pass a failure to the
// mapping function of the service concerned. The initialisers depend on the order of the members:
// services_ takes over the table before the two addresses are read from it.
ApiClient::ApiClient(types::enums::Environment environment, services::ServiceTable services,
                     const system_info::SystemInfo& system_info)
    : environment_(environment),
      services_(std::move(services)),
      http_client_(http_client_for({services_.address(services::Service::Account, environment),
                                    services_.address(services::Service::Identity, environment)},
                                   system_info)) {}

Expected<http::Request, UserError> ApiClient::prepare(const char* method, const ApiCall& call) const {
  // An id that can't be encoded fails here, and that error reaches the caller without a request
  // being sent.
  return get_api_url(call.endpoint, call.ids, services_, environment_).map([&](std::string url) {
    return http::Request{.method = method, .url = std::move(url), .bearer_token = call.access_token};
  });
}

UserError ApiClient::request_failed(const http::HttpClientError& error) {
  // A cancelled request is still mapped to an error, but leaves no line in the log.
  if (!error.is_cancelled()) log.error("Request error {}", json::debug(error));
  return map_to_user_error(error, /*holds_only_credential=*/false);
}

UserError ApiClient::identity_request_failed(const http::HttpClientError& error) {
  if (!error.is_cancelled()) log.error("Request error {}", json::debug(error));
  return map_to_user_error(error, /*holds_only_credential=*/true);
}

}  // namespace talvo_sdk::user::v3
