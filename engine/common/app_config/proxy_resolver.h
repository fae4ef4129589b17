// Asks the platform which proxy leads to an address.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace talvo {

class ProxyResolver {
 public:
  virtual ~ProxyResolver() = default;

  // Empty for a direct connection.
  virtual std::string GetProxyForURL(std::string_view url) = 0;

  // Posts nothing to the address through the proxy, for 3 s at most. The result is the status of the answer: 0
  // when there is none, -1 when either text is empty.
  static int ValidateProxy(const std::string& proxy, const std::string& url);
};

// That of Linux never names a proxy.
std::unique_ptr<ProxyResolver> CreateProxyResolver();

}  // namespace talvo
