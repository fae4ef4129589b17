// Finds the proxy that leads to a service. Whoever builds an HTTP client asks first:
//
//   const auto proxy = ProxyManager::instance().resolve_for(base_address);
//
// A candidate serves when a test request through it brings any answer at all. The first one that does is kept
// for that server as long as the manager lives.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace talvo_sdk::proxy {

class ProxyManager {
 public:
  // The candidates are tried in their order.
  explicit ProxyManager(std::vector<std::string> candidates) : candidates_(std::move(candidates)) {}

  // The one of this process. It has no candidates, so it finds no proxy, and HTTP clients follow the
  // environment's settings.
  static ProxyManager& instance();

  // May take three seconds for each candidate. Any thread may call it, and none waits for another's test.
  std::optional<std::string> resolve_for(const std::string& url);

 private:
  std::optional<std::string> find(const std::string& server) const;

  const std::vector<std::string> candidates_;
  std::mutex mutex_;
  std::map<std::string, std::string> proxies_;  // by server, "https://example.com:8443"
};

}  // namespace talvo_sdk::proxy
