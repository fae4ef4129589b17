// The procedure of a request, redirects included, and the pool of connections.
#include "utils/http/http_client.h"

#include <algorithm>
#include <mutex>

#include "utils/http/connection.h"
#include "utils/log/log.h"

namespace talvo_sdk::http {
namespace {

using namespace std::chrono_literals;
using Error = Unexpected<HttpClientError>;
using Kind = HttpClientError::Kind;

const logging::Logger log("talvo_sdk::http", "HttpClient");

constexpr int kMostRedirects = 10;
// Each holds three of the host's file descriptors.
constexpr std::size_t kMostIdleConnections = 4;
constexpr std::chrono::seconds kLongestTimeout = 24h;

std::string first_valid(const std::vector<std::string>& proxies) {
  std::string first;
  for (const std::string& text : proxies) {
    if (text.empty()) continue;
    const auto proxy = parse_proxy(text);
    if (!proxy) {
      for (const char* kind : {"HTTP", "HTTPS"}) {
        log.warn("Invalid {} proxy `{}`: {}", kind, without_secrets(text), proxy.error());
      }
    } else if (first.empty()) {
      first = *proxy;
    }
  }
  return first;
}

ConnectionSettings settings_for(std::string user_agent, const std::vector<std::string>& proxies,
                                const HttpClientConfig& config) {
  const auto limited = [](std::chrono::seconds timeout) { return std::clamp(timeout, 0s, kLongestTimeout); };
  const std::string proxy = first_valid(proxies);
  if (is_header_value(user_agent)) {
    return {std::move(user_agent), proxy, limited(config.connect_timeout), limited(config.timeout)};
  }
  log.error(
      "Failed to create client with custom options, falling back to default: the user agent is no header "
      "value");
  return {};
}

bool is_redirect(int status) {
  return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

// Without TLS others could read what is sent again, and answer in the server's place. Only a server on this
// machine may send a request on without it, and no further than to this machine.
bool may_follow(const Url& from, const Url& to) {
  return to.scheme == "https" || (from.scheme == "http" && is_loopback(from.host) && is_loopback(to.host));
}

// Whether a redirect stays with the server that was asked. It may only ask for TLS.
bool is_same_server(const Url& from, const Url& to) {
  return to.origin == from.origin || (to.host == from.host && from.scheme == "http" && to.scheme == "https");
}

Error redirect_failed(const Url& at) {
  return Error(HttpClientError::request(
      HttpClientError::Failure::Other,
      fmt::format("error following redirect for url ({})", without_secrets(at.text))));
}

Expected<Url, HttpClientError> parse_address(const std::string& text) {
  auto url = Url::parse(text);
  if (!url) return Error(HttpClientError::builder(url.error()));
  if (url->scheme == "http" || url->scheme == "https") return std::move(*url);
  return Error(HttpClientError::builder("URL scheme is not allowed"));
}

// With the given headers first, then the token, then the caller's own headers.
Expected<Message, HttpClientError> prepare(const Request& request, Headers headers, Body body) {
  if (request.bearer_token) headers.emplace_back("Authorization", "Bearer " + *request.bearer_token);
  headers.insert(headers.end(), request.headers.begin(), request.headers.end());
  for (const auto& [name, value] : headers) {
    if (!is_header_name(name)) return Error(HttpClientError::builder("invalid HTTP header name"));
    if (!is_header_value(value)) return Error(HttpClientError::builder("failed to parse header value"));
  }
  return parse_address(request.url).map([&](Url url) {
    return Message{request.method, std::move(url), std::move(headers), std::move(body)};
  });
}

// Sends the message, and what follows from redirects, within one time-out.
//
// A redirect may lead to a network's sign-in page. So another server's refusal doesn't count, except for a download.
// Where only the status counts, its success would tell nothing either, nor that of a GET in place of a POST.
Expected<Reply, HttpClientError> exchange(Connection& connection, Message message, Wanted wanted,
                                          std::chrono::milliseconds timeout, const std::stop_token& stop) {
  const auto start = std::chrono::steady_clock::now();
  auto left = timeout;
  bool is_elsewhere = false;  // for good: the way back brings no token
  for (int redirects = 0;; ++redirects) {
    auto reply = connection.send(message, wanted, left, stop);
    if (!reply) return reply;
    if (!is_redirect(reply->status) || reply->redirect_to.empty()) {
      const bool counts = !is_elsewhere || wanted.kind == Wanted::Stream || is_success(reply->status);
      if (!counts) return redirect_failed(message.url);
      return reply;
    }
    auto url = parse_address(reply->redirect_to);
    if (!url) return Error(url.error());
    Message next = redirected(message, reply->status, std::move(*url));
    is_elsewhere |= !is_same_server(message.url, next.url);
    const bool is_lost = wanted.kind == Wanted::Status && (is_elsewhere || next.method != message.method);
    if (redirects == kMostRedirects || is_lost || !may_follow(message.url, next.url)) {
      return redirect_failed(message.url);
    }
    message = std::move(next);
    const auto spent =
        std::chrono::floor<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
    if (timeout > 0ms) left = std::max(timeout - spent, 1ms);
  }
}

}  // namespace

// The client's settings, and the connections that are open and not in use.
struct HttpClient::Connections {
  explicit Connections(ConnectionSettings settings) : settings(std::move(settings)) {}

  std::unique_ptr<Connection> take() {
    const std::lock_guard lock(mutex);
    if (idle.empty()) return std::make_unique<Connection>(settings);
    std::unique_ptr<Connection> connection = std::move(idle.back());
    idle.pop_back();
    return connection;
  }
  void give_back(std::unique_ptr<Connection> connection) {
    const std::lock_guard lock(mutex);
    if (idle.size() < kMostIdleConnections) idle.push_back(std::move(connection));
  }
  void close_idle() {
    std::vector<std::unique_ptr<Connection>> closed;  // without the lock
    const std::lock_guard lock(mutex);
    closed.swap(idle);
  }

  const ConnectionSettings settings;
  std::mutex mutex;
  std::vector<std::unique_ptr<Connection>> idle;
};

HttpClient::HttpClient(std::string user_agent, const std::vector<std::string>& proxies,
                       const HttpClientConfig& config)
    : connections_(std::make_shared<Connections>(settings_for(std::move(user_agent), proxies, config))) {
  start_libcurl();
}

Expected<std::string, HttpClientError> HttpClient::request_impl(const Request& request,
                                                                const std::string& content_type, Body body,
                                                                const std::stop_token& stop) const {
  log.debug("Sending {} request to {}", request.method, without_secrets(request.url));
  for (const auto& [name, value] : request.headers) {
    if (!is_header_name(name)) return Error({Kind::InvalidHeaderName, "invalid HTTP header name"});
    if (!is_header_value(value)) return Error({Kind::InvalidHeaderValue, "failed to parse header value"});
  }
  auto message = prepare(request, {{"Accept", "application/json"}}, std::move(body));
  if (!message) return Error(message.error());
  if (!content_type.empty()) message->headers.emplace_back("Content-Type", content_type);
  auto reply = send(*message, Wanted::Body, "API", stop);
  if (!reply) return reply;
  log.debug("API response from {}", without_secrets(request.url));
  return reply;
}

Expected<void, HttpClientError> HttpClient::request_raw(const Request& request, std::string body,
                                                        const std::stop_token& stop) const {
  log.debug("Sending raw {} request to {}", request.method, without_secrets(request.url));
  auto message = prepare(request, {{"Content-Type", "application/json"}}, std::move(body));
  if (!message) return Error(message.error());
  return send(*message, Wanted::Status, "Raw", stop).map([](const std::string&) {});
}

Expected<void, HttpClientError> HttpClient::download(const Request& request,
                                                     std::function<bool(const Head&)> on_head,
                                                     std::function<bool(std::string_view)> on_chunk,
                                                     const std::stop_token& stop) const {
  const auto message = prepare(request, {}, {});
  if (!message) return Error(message.error());
  const Receiver receiver{std::move(on_head), std::move(on_chunk)};
  return send(*message, receiver, "Download", stop).map([](const std::string&) {});
}

void HttpClient::close_idle_connections() const {
  connections_->close_idle();
}

// Gives the body of a success. `kind` begins the log line of a refusal.
Expected<std::string, HttpClientError> HttpClient::send(const Message& message, Wanted wanted,
                                                        std::string_view kind,
                                                        const std::stop_token& stop) const {
  const std::string url = without_secrets(message.url.text);
  std::unique_ptr<Connection> connection = connections_->take();
  auto reply = exchange(*connection, message, wanted, connections_->settings.timeout, stop);
  // The connection may have died silently, as after a change of network. With HTTP/2 it would be used again.
  if (!reply) return Error(reply.error());
  connections_->give_back(std::move(connection));
  if (is_success(reply->status)) return std::move(reply->body);
  Words words = words_of(message);
  log.error("{} request to {} failed with status: {} | Body: {}", kind, url, status_text(reply->status),
            without_request(reply->body, words));
  return Error({.kind = Kind::HttpError,
                .detail = std::move(reply->body),
                .status = reply->status,
                .request_words = std::move(words)});
}

}  // namespace talvo_sdk::http
