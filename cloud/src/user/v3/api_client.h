// Single calls to the account service and to its identity service. Who is logged in is the business of
// UserV3, which adds a session to this.
//
//   client.request<HeartbeatResponse>({ApiEndpoint::Heartbeat, {group_id, endpoint_id}, access_token}, stop);
//
// Without a body a call is a GET, with one a POST. The body is a record or a http::MultipartForm.
#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "services/services.h"
#include "types/enums.h"
#include "types/user_error.h"
#include "user/v3/endpoints.h"
#include "user/v3/records/identity.h"
#include "utils/http/http_client.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::user::v3 {

struct ApiCall {
  ApiEndpoint endpoint;
  std::vector<std::string> ids = {};
  std::optional<std::string> access_token = {};
};

class ApiClient {
 public:
  // Sends nothing.
  ApiClient(types::enums::Environment environment, services::ServiceTable services,
            const system_info::SystemInfo& system_info);

  template <typename Reply>
  Expected<Reply, UserError> request(const ApiCall& call, const std::stop_token& stop) const {
    return prepare("GET", call).and_then([&](const http::Request& request) {
      return http_client_.request<Reply>(request, stop).map_error(request_failed);
    });
  }
  template <typename Reply, typename Body>
  Expected<Reply, UserError> request(const ApiCall& call, const Body& body,
                                     const std::stop_token& stop) const {
    return prepare("POST", call).and_then([&](const http::Request& request) {
      return post<Reply>(request, body, stop).map_error(request_failed);
    });
  }

  // The body is a record or a Form.
  template <typename Reply, typename Body>
  Expected<Reply, UserError> request_identity(IdentityEndpoint endpoint, const Body& body,
                                              const std::stop_token& stop,
                                              std::optional<std::string> access_token = {}) const {
    const http::Request request{.method = "POST",
                                .url = get_identity_url(endpoint, services_, environment_),
                                .bearer_token = std::move(access_token)};
    return post<Reply>(request, body, stop).map_error(identity_request_failed);
  }

  void close_idle_connections() const { http_client_.close_idle_connections(); }

 protected:
  const types::enums::Environment environment_;

 private:
  Expected<http::Request, UserError> prepare(const char* method, const ApiCall& call) const;
  static UserError request_failed(const http::HttpClientError& error);
  static UserError identity_request_failed(const http::HttpClientError& error);

  template <typename Reply, typename Body>
  Expected<Reply, http::HttpClientError> post(const http::Request& request, const Body& body,
                                              const std::stop_token& stop) const {
    if constexpr (std::is_same_v<Body, http::MultipartForm>) {
      return http_client_.request_multipart<Reply>(request, body, stop);
    } else if constexpr (std::is_same_v<Body, Form>) {
      return http_client_.request_form<Reply>(request, body, stop);
    } else {
      return http_client_.request<Reply>(request, body, stop);
    }
  }

  const services::ServiceTable services_;
  const http::HttpClient http_client_;
};

}  // namespace talvo_sdk::user::v3
