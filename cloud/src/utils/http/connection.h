// Sends one request at a time by means of libcurl, and keeps the connection open for the next.
#pragma once

#include <curl/curl.h>

#include <chrono>
#include <memory>
#include <stop_token>
#include <string>

#include "utils/expected.h"
#include "utils/http/http_client_error.h"
#include "utils/http/message.h"

namespace talvo_sdk::http {

// Empty or zero: none. Without a proxy the environment's ones apply.
struct ConnectionSettings {
  std::string user_agent;
  std::string proxy;
  std::chrono::milliseconds connect_timeout{0};  // for name look-up, TCP, the proxy's tunnel and TLS
  std::chrono::milliseconds timeout{0};          // for everything, redirects included
};

// Only the first call does anything. A client calls it when it is built, so that it isn't left to a thread that may
// first run while the process exits.
void start_libcurl();

class Connection {
 public:
  // The settings outlive the connection.
  explicit Connection(const ConnectionSettings& settings);
  ~Connection();

  // Follows no redirect. The stop token ends it at once. What counts as a reply is told in intake.h; the body of a
  // refusal may be shortened or missing. A stream has no time-out for the whole: it ends when the server is silent
  // for as long as the settings give to other requests.
  Expected<Reply, HttpClientError> send(const Message& message, Wanted wanted,
                                        std::chrono::milliseconds timeout, const std::stop_token& stop);

 private:
  struct Exchange;

  CURLcode transfer(const Exchange& exchange, const std::stop_token& stop);
  static Expected<Reply, HttpClientError> outcome(const Exchange& exchange, CURLcode result,
                                                  const std::string& url);

  const ConnectionSettings& settings_;
  std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi_;
  std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy_;
  bool has_used_tls_ = false;
};

}  // namespace talvo_sdk::http
