// What all calls have in common: who sends them, through which proxy, and what is logged of a failure.
#include "user/v3/api_client.h"

#include <fmt/format.h>

#include "proxy/proxy_manager.h"
#include "user/v3/error_mapping.h"
#include "utils/json/json.h"
#include "utils/log/log.h"

namespace talvo_sdk::user::v3 {
namespace {

const logging::Logger log("talvo_sdk::user::v3", "UserV3");

std::string user_agent(const system_info::SystemInfo& system_info) {
  return fmt::format("TalvoSdk/{}/{}", system_info.operating_system.name,
                     system_info.app_version.to_string());
}

std::vector<std::string> find_proxies(const services::ServiceTable& services,
                                      types::enums::Environment environment) {
  std::vector<std::string> proxies;
  for (const auto service : {services::Service::Account, services::Service::Identity}) {
    auto proxy = proxy::ProxyManager::instance().resolve_for(services.address(service, environment));
    if (proxy) proxies.push_back(std::move(*proxy));
  }
  return proxies;
}

}  // namespace

ApiClient::ApiClient(types::enums::Environment environment, services::ServiceTable services,
                     const system_info::SystemInfo& system_info)
    : environment_(environment),
      services_(std::move(services)),
      http_client_(user_agent(system_info), find_proxies(services_, environment_)) {}

Expected<http::Request, UserError> ApiClient::prepare(const char* method, const ApiCall& call) const {
  return get_api_url(call.endpoint, call.ids, services_, environment_).map([&](std::string url) {
    return http::Request{.method = method, .url = std::move(url), .bearer_token = call.access_token};
  });
}

UserError ApiClient::request_failed(const http::HttpClientError& error) {
  if (!error.is_cancelled()) log.error("Request error {}", json::debug(error));
  return map_to_user_error(error);
}

}  // namespace talvo_sdk::user::v3
