// Single calls to the older account service. Who is logged in is the business of UserV2, which adds a session
// to this.
//
//   client.request<HeartbeatResponse>({V2Endpoint::Heartbeat, "5", access_token}, stop, body);
#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "services/services.h"
#include "types/enums.h"
#include "types/user_error.h"
#include "utils/http/http_client.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::user::v2 {

// Beside each call stands what it needs of an ApiCall.
enum class V2Endpoint : std::uint8_t {
  InstallerVerify,  // the installer's id
  IsLoggedIn,
  AutoLogin,  // the agent's id, the access token
  Authenticate,
  Reauthenticate,     // the refresh token
  Logout,             // the agent's id, the access token
  Heartbeat,          // likewise
  Preferences,        // likewise
  Feedback,           // the access token
  AppVersionDetails,  // a query
};

struct ApiCall {
  V2Endpoint endpoint;
  std::string id = {};  // whatever it holds, it stays one segment of the path; "." and ".." can't, and fail
  std::string token = {};
  std::vector<std::pair<std::string, std::string>> query = {};
};

class ApiClient {
 public:
  // Sends nothing.
  ApiClient(types::enums::Environment environment, const services::ServiceTable& services,
            const system_info::SystemInfo& system_info);

  // With one record as its body, or with none.
  template <typename Reply, typename... Body>
  Expected<Reply, UserError> request(const ApiCall& call, const std::stop_token& stop,
                                     const Body&... body) const {
    return prepare(call).and_then([&](const http::Request& request) {
      return http_client_.request<Reply>(request, body..., stop).map_error(request_failed);
    });
  }

  // Asks where a workspace's telemetry goes.
  Expected<json::Any, http::HttpClientError> request_proxy_config(std::int32_t workspace_id,
                                                                  const std::stop_token& stop) const;

  void close_idle_connections() const { http_client_.close_idle_connections(); }

 private:
  Expected<http::Request, UserError> prepare(const ApiCall& call) const;
  static UserError request_failed(const http::HttpClientError& error);

  const std::string address_;
  const std::string anonymous_key_;  // for the calls that need no user; a build may have none
  const http::HttpClient http_client_;
};

}  // namespace talvo_sdk::user::v2
