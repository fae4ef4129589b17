// One HTTP request of the engine half, which can't reach the cloud half's client behind the bridge.
#pragma once

#include <chrono>
#include <cstddef>
#include <stop_token>
#include <string>
#include <vector>

namespace talvo {

struct HttpRequest {
  std::string url;                   // http or https; certificates are checked
  std::string proxy;                 // empty for a direct connection, whatever the environment names
  bool post = false;                 // with an empty body
  std::vector<std::string> headers;  // each a whole line
  std::chrono::milliseconds timeout{};
  std::chrono::milliseconds connect_timeout{};
  std::size_t max_body_size = 0;
};

struct HttpResponse {
  int status = 0;  // 0 when the transfer failed or was stopped
  // A body that is longer than the request allows ends the transfer with its first byte too many. That is no
  // failure.
  std::string body;
  int error_code = 0;  // libcurl's
  std::string error;   // never quotes an address
};

// Follows redirections, but none from https to http. Ends at once when it is stopped.
HttpResponse SendHttpRequest(const HttpRequest& request, const std::stop_token& stop = {});

}  // namespace talvo
