// The table of all calls, and what a failed one means.
#include "user/v2/api_client.h"

#include <fmt/format.h>

#include "user/client/http_setup.h"
#include "user/client/refusal.h"
#include "user/v2/log.h"
#include "utils/text/url_encoding.h"

namespace talvo_sdk::user::v2 {
namespace {

constexpr std::string_view kApiKey = "x-talvo-api-key";
constexpr std::string_view kAccessToken = "x-talvo-access-token";
constexpr std::string_view kRefreshToken = "x-talvo-refresh-token";

struct Route {
  std::string_view method;
  std::string_view path;  // "{}" stands for the id
  int api_version;
  std::string_view credential_header = {};
};

// In the order of V2Endpoint.
constexpr Route kRoutes[] = {
    {"GET", "api/installers/{}/verify", 6, kApiKey},
    {"POST", "api/Agents/isloggedin", 3},
    {"POST", "api/agents/{}/autologin", 7, kAccessToken},
    {"POST", "api/agents/authenticate", 7},
    {"POST", "api/agents/reauthenticate", 6, kRefreshToken},
    {"PATCH", "api/agents/{}/logout", 2, kAccessToken},
    {"POST", "api/agents/{}/heartbeat", 7, kAccessToken},
    {"PATCH", "api/agents/{}/preferences", 6, kAccessToken},
    {"POST", "api/Feedback", 1, kAccessToken},
    {"GET", "api/app-updates/app-version-details", 7},
};
static_assert(std::size(kRoutes) == static_cast<std::size_t>(V2Endpoint::AppVersionDetails) + 1);

UserError map_v2_http_error(int status) {
  if (status == 400 || status == 401) return UserError::InvalidCredentials;
  if (status == 403) return UserError::UnAuthorized;
  return map_http_to_user_error(status);
}

}  // namespace

ApiClient::ApiClient(types::enums::Environment environment, const services::ServiceTable& services,
                     const system_info::SystemInfo& system_info)
    : address_(services.address(services::Service::Legacy, environment)),
      anonymous_key_(services.legacy_api_key),
      http_client_(http_client_for({address_}, system_info)) {}

Expected<http::Request, UserError> ApiClient::prepare(const ApiCall& call) const {
  const Route& route = kRoutes[static_cast<std::size_t>(call.endpoint)];
  const auto segment = text::encode_path_segment(call.id);
  if (!segment) return fail({UserError::UnknownError, "Invalid id"});
  http::Request request{
      .method = std::string(route.method),
      .url = fmt::format("{}/{}?api-version={}", address_, fmt::format(fmt::runtime(route.path), *segment),
                         route.api_version),
  };
  if (!call.query.empty()) request.url += "&" + text::encode_form(call.query);
  const std::string& credential = route.credential_header == kApiKey ? anonymous_key_ : call.token;
  if (!credential.empty()) request.headers.emplace_back(route.credential_header, credential);
  return request;
}

UserError ApiClient::request_failed(const http::HttpClientError& error) {
  if (!error.is_cancelled()) log.error("Request error {}", json::debug(error));
  if (error.kind == http::HttpClientError::Kind::HttpError) {
    UserError refusal = map_v2_http_error(error.status);
    // Certainty counts only for the renewal of the token, which holds nothing else.
    refusal.refusal = refusal_of(error, /*holds_only_credential=*/true);
    return refusal;
  }
  if (error.is_unreachable()) return UserError::ServerUnreachable;
  return {UserError::UnknownError, error.text()};
}

Expected<json::Any, http::HttpClientError> ApiClient::request_proxy_config(
    std::int32_t workspace_id, const std::stop_token& stop) const {
  http::Request request{.url = fmt::format("{}/api/workspaces/{}/proxy-config", address_, workspace_id)};
  if (!anonymous_key_.empty()) request.headers.emplace_back("X-TALVO-API-KEY", anonymous_key_);
  return http_client_.request<json::Any>(request, stop);
}

}  // namespace talvo_sdk::user::v2
