// Linux has no one place where proxies are set.
#include "common/app_config/proxy_resolver.h"

#include "common/app_config/http_transfer.h"
#include "common/log.h"

namespace talvo {
namespace {

class LinuxProxyResolver final : public ProxyResolver {
 public:
  std::string GetProxyForURL(std::string_view) override { return ""; }
};

}  // namespace

std::unique_ptr<ProxyResolver> CreateProxyResolver() {
  return std::make_unique<LinuxProxyResolver>();
}

int ProxyResolver::ValidateProxy(const std::string& proxy, const std::string& url) {
  if (proxy.empty() || url.empty()) {
    Log().info("Empty URL's can't be validated");
    return -1;
  }
  const HttpRequest request{.url = url,
                            .proxy = proxy,
                            .post = true,
                            .headers = {"Content-Type: application/json", "accept: text/plain"},
                            .timeout = std::chrono::seconds(3),
                            .connect_timeout = std::chrono::seconds(2)};
  return SendHttpRequest(request).status;
}

}  // namespace talvo
