// See http_setup.h.
#include "user/client/http_setup.h"

#include <fmt/format.h>

#include "proxy/proxy_manager.h"

namespace talvo_sdk::user {

http::HttpClient http_client_for(const std::vector<std::string>& addresses,
                                 const system_info::SystemInfo& system_info) {
  std::vector<std::string> proxies;
  for (const std::string& address : addresses) {
    if (auto proxy = proxy::ProxyManager::instance().resolve_for(address))
      proxies.push_back(std::move(*proxy));
  }
  return {
      fmt::format("TalvoSdk/{}/{}", system_info.operating_system.name, system_info.app_version.to_string()),
      proxies};
}

}  // namespace talvo_sdk::user
