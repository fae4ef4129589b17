// The order of the candidates and the memory of those that served.
#include "proxy/proxy_manager.h"

#include "proxy/proxy_validator.h"
#include "utils/http/url.h"
#include "utils/log/log.h"

namespace talvo_sdk::proxy {
namespace {

const logging::Logger log("talvo_sdk::proxy", "ProxyManager");

}  // namespace

ProxyManager& ProxyManager::instance() {
  // Never destroyed: the host's threads may ask while the process ends.
  static ProxyManager& manager = *new ProxyManager({});
  return manager;
}

std::optional<std::string> ProxyManager::resolve_for(const std::string& url) {
  const auto parsed = http::Url::parse(url);
  const std::string server = parsed ? parsed->origin : url;
  {
    const std::lock_guard lock(mutex_);
    if (const auto known = proxies_.find(server); known != proxies_.end()) {
      log.debug("Returning cached proxy {}", http::without_secrets(known->second));
      return known->second;
    }
  }
  const auto proxy = find(server);
  if (!proxy) return std::nullopt;
  // Another thread may have found one too. The first one stays.
  const std::lock_guard lock(mutex_);
  return proxies_.emplace(server, *proxy).first->second;
}

std::optional<std::string> ProxyManager::find(const std::string& server) const {
  if (candidates_.empty()) log.debug("No proxy settings found");
  for (const std::string& candidate : candidates_) {
    const std::string shown = http::without_secrets(candidate);
    if (validate_proxy(candidate, server)) {
      log.info("Proxy {} validated for {}, caching", shown, http::without_secrets(server));
      return candidate;
    }
    log.info("Proxy {} failed validation for {}", shown, http::without_secrets(server));
  }
  return std::nullopt;
}

}  // namespace talvo_sdk::proxy
