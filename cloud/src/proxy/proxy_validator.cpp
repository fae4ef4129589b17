// Sends the test request.
#include "proxy/proxy_validator.h"

#include "utils/http/connection.h"
#include "utils/log/log.h"

namespace talvo_sdk::proxy {
namespace {

const logging::Logger validator_log("talvo_sdk::proxy", "ProxyValidator");

constexpr std::chrono::seconds kTimeout{3};

}  // namespace

bool validate_proxy(const std::string& proxy, const std::string& server) {
  validator_log.debug("Running outside the runtime: the test request blocks the calling thread");
  validator_log.debug("Validating proxy {} for URL {}", http::without_secrets(proxy),
                      http::without_secrets(server));
  const auto address = http::parse_proxy(proxy);
  auto url = http::Url::parse(server);
  if (!address || !url) return false;
  const http::ConnectionSettings settings{.proxy = *address};
  const http::Message message{.method = "POST",
                              .url = std::move(*url),
                              .headers = {{"Content-Type", "application/json"}, {"Accept", "text/plain"}}};
  return http::Connection(settings).send(message, http::Wanted::Status, kTimeout, {}).has_value();
}

}  // namespace talvo_sdk::proxy
