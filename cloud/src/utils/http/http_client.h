// The HTTP client of the cloud half. Everything for an outside service goes through it.
//
//   HttpClient client("TalvoSdk/2.0.1", proxies);
//   const auto reply = client.request<LoginReply>(
//       {.method = "POST", .url = base + "/api/v1/login", .bearer_token = token}, LoginRequest{user}, stop);
//   if (!reply && reply.error().is_cancelled()) return;
//   if (!reply) return fail(reply.error().text());
//   use(reply->endpoint_id);
//
// Each owner of a service builds one client and keeps it: connections are reused. Any number of threads may
// use it at once, each waits for its own reply. Copies share the connections.
//
// A call blocks until the reply has been read, the time is over or the stop token fires. It is made once:
// whether to try again is the caller's decision. Statuses from 200 to 299 are successes, everything else is
// an error. Redirects are followed, but tokens and the caller's own headers stay with the first server, and
// none leads from TLS to an address without it. A refusal by another server is a failed redirect, except for a
// download.
//
// Once the process exits, requests under TLS end as if they had been stopped (tls_guard.h).
//
// The log gets the address without its query, and the beginning of a failed reply's body without what it repeats of
// the request. It never gets a successful one.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "utils/expected.h"
#include "utils/http/http_client_error.h"
#include "utils/http/message.h"
#include "utils/json/json.h"
#include "utils/text/url_encoding.h"

namespace talvo_sdk::http {

struct HttpClientConfig {
  std::chrono::seconds connect_timeout{5};
  std::chrono::seconds timeout{30};  // for everything, from the name look-up to the last byte of the reply
};

struct Request {
  std::string method = "GET";
  std::string url;  // http or https. Outside texts in it are escaped, see utils/text/url_encoding.h.
  std::optional<std::string> bearer_token = {};
  Headers headers = {};
};

class HttpClient {
 public:
  // Always makes a usable client. Of the proxies the first valid one is used, for all addresses; without one
  // the environment's apply (HTTP_PROXY, HTTPS_PROXY, ALL_PROXY, NO_PROXY). With an unusable user agent all
  // settings are lost and the log says so.
  HttpClient(std::string user_agent, const std::vector<std::string>& proxies,
             const HttpClientConfig& config = {});

  // The result is anything that JSON can be read into: a record, a bool, json::Any.
  template <typename Result>
  Expected<Result, HttpClientError> request(const Request& request, const std::stop_token& stop) const {
    return read<Result>(request_impl(request, "", {}, stop));
  }
  // With a body in JSON.
  template <typename Result, typename Record>
  Expected<Result, HttpClientError> request(const Request& request, const Record& body,
                                            const std::stop_token& stop) const {
    return read<Result>(request_impl(request, "application/json", json::write(body), stop));
  }
  template <typename Result>
  Expected<Result, HttpClientError> request_form(
      const Request& request, const std::vector<std::pair<std::string, std::string>>& fields,
      const std::stop_token& stop) const {
    return read<Result>(
        request_impl(request, "application/x-www-form-urlencoded", text::encode_form(fields), stop));
  }
  template <typename Result>
  Expected<Result, HttpClientError> request_multipart(const Request& request, MultipartForm form,
                                                      const std::stop_token& stop) const {
    return read<Result>(request_impl(request, "", std::move(form), stop));
  }

  // Sends JSON that is written already, and doesn't care what a successful reply says. So it follows no redirect to
  // another server, and none that would turn it into a GET.
  Expected<void, HttpClientError> request_raw(const Request& request, std::string body,
                                              const std::stop_token& stop) const;

  // Hands a successful reply on while it comes in, on the calling thread; of any other nothing. Either
  // function may take its time, and ends the download with an error by returning false. The reply may be of
  // any size and take any time: here the client's time-out is the longest that the server may be silent.
  Expected<void, HttpClientError> download(const Request& request, std::function<bool(const Head&)> on_head,
                                           std::function<bool(std::string_view)> on_chunk,
                                           const std::stop_token& stop) const;

  // The next requests make new connections. Those that are open may have died silently, as after a change of network,
  // and a request on one of them waits in vain for its whole time-out.
  void close_idle_connections() const;

 private:
  struct Connections;

  // The text of a successful reply.
  Expected<std::string, HttpClientError> request_impl(const Request& request, const std::string& content_type,
                                                      Body body, const std::stop_token& stop) const;
  Expected<std::string, HttpClientError> send(const Message& message, Wanted wanted, std::string_view kind,
                                              const std::stop_token& stop) const;

  template <typename Result>
  static Expected<Result, HttpClientError> read(const Expected<std::string, HttpClientError>& reply) {
    if (!reply) return Unexpected<HttpClientError>(reply.error());
    auto result = json::read<Result>(*reply);
    if (result) return std::move(*result);
    return Unexpected<HttpClientError>({HttpClientError::Kind::ParseError, result.error().text});
  }

  std::shared_ptr<Connections> connections_;
};

}  // namespace talvo_sdk::http
