// One exchange with a server: libcurl's options, its loop, and what its outcome means.
//
// libcurl's own blocking call notices a stop only once a second. Its loop for several transfers can be woken,
// so that one is used here, with a single transfer in it.
#include "utils/http/connection.h"

#include <dlfcn.h>
#include <fmt/format.h>
#include <sys/socket.h>

#include <array>
#include <cstdlib>
#include <new>

#include "utils/http/intake.h"
#include "utils/http/reply_text.h"
#include "utils/http/sigpipe_guard.h"
#include "utils/http/tls_guard.h"

namespace talvo_sdk::http {
namespace {

using Failure = HttpClientError::Failure;

// The server's silence, a reply that isn't worth its rest, and the exit of the process are noticed that late.
constexpr int kLongestPoll = 100;  // milliseconds

// Programs that the host starts don't inherit it. The two sockets by which libcurl wakes itself they do: it gives no way
// to mark those, and they lead nowhere.
curl_socket_t open_socket(void*, curlsocktype, curl_sockaddr* address) {
  return socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
}

// libcurl reads all variables for proxies itself, but this one only in lower case.
const char* proxy_in_capitals(const Url& url) {
  return url.scheme == "http" && !std::getenv("http_proxy") ? std::getenv("HTTP_PROXY") : nullptr;
}

Failure failure_of(CURLcode result) {
  switch (result) {
    case CURLE_OPERATION_TIMEDOUT:
      return Failure::Timeout;
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_PROXY:
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_PEER_FAILED_VERIFICATION:
      return Failure::Connect;
    default:
      return Failure::Sending;
  }
}

// libcurl's own words tell more than the code, but quote a proxy's address that it can't use, password
// included.
std::string cause_of(CURLcode result, std::string_view words) {
  if (words.starts_with("Unsupported proxy")) return "unusable proxy address";
  return words.empty() ? curl_easy_strerror(result) : std::string(words);
}

}  // namespace

void start_libcurl() {
  static const CURLcode started = [] {
    // A name look-up that is given up ends later, on a thread of libcurl: so the library must stay loaded.
    dlopen("libcurl.so.4", RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
    const CURLcode result = curl_global_init(CURL_GLOBAL_DEFAULT);
    TlsGuard::install();
    return result;
  }();
  (void)started;
}

// One exchange: what libcurl needs to keep during it, and what has come in.
struct Connection::Exchange {
  Exchange(CURL* easy, Wanted wanted) : easy(easy), wanted(wanted) {}
  ~Exchange() { curl_easy_reset(easy); }  // its options point in here
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;

  template <typename T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(easy, option, value);
  }
  int status() const;
  std::string text(CURLINFO which) const;
  std::string header(const char* name) const;

  void add_header(const std::string& line);
  void set_headers(const Message& message);
  CURLcode set_body(const Message& message);
  void set_proxy(const std::string& proxy, const Url& url);

  static std::size_t take_header(const char* line, std::size_t, std::size_t size, Exchange* exchange);
  static std::size_t take_body(const char* data, std::size_t, std::size_t size, Exchange* exchange);
  bool end_head();
  bool is_silent_for(std::chrono::milliseconds longest) const;

  CURL* const easy;
  const Wanted wanted;
  std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers{nullptr, curl_slist_free_all};
  std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form{nullptr, curl_mime_free};

  std::unique_ptr<Intake> intake;  // once the head is there
  // When the server was last heard, or the receiver last returned: the time that it takes is no silence.
  std::chrono::steady_clock::time_point last_activity = std::chrono::steady_clock::now();
  std::array<char, CURL_ERROR_SIZE> cause{};
};

int Connection::Exchange::status() const {
  long status = 0;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  return static_cast<int>(status);
}

std::string Connection::Exchange::text(CURLINFO which) const {
  const char* text = nullptr;
  curl_easy_getinfo(easy, which, &text);
  return text ? text : "";
}

std::string Connection::Exchange::header(const char* name) const {
  curl_header* found = nullptr;
  return curl_easy_header(easy, name, 0, CURLH_HEADER, -1, &found) == CURLHE_OK ? found->value : "";
}

void Connection::Exchange::add_header(const std::string& line) {
  curl_slist* longer = curl_slist_append(headers.get(), line.c_str());
  if (!longer) throw std::bad_alloc();
  (void)headers.release();
  headers.reset(longer);
}

void Connection::Exchange::set_headers(const Message& message) {
  for (const auto& [name, value] : message.headers) {
    add_header(value.empty() ? name + ";" : fmt::format("{}: {}", name, value));
  }
  // libcurl adds these by itself unless they are named without a value.
  for (const std::string name : {"Accept", "Content-Type", "Expect"}) {
    const bool is_form = std::holds_alternative<MultipartForm>(message.body) && name == "Content-Type";
    if (!is_form && !has_header(message.headers, name)) add_header(name + ":");
  }
  set(CURLOPT_HTTPHEADER, headers.get());
}

CURLcode Connection::Exchange::set_body(const Message& message) {
  if (const auto* parts = std::get_if<MultipartForm>(&message.body)) {
    form.reset(curl_mime_init(easy));
    for (const auto& [name, value] : parts->texts) {
      curl_mimepart* part = curl_mime_addpart(form.get());
      curl_mime_name(part, name.c_str());
      curl_mime_data(part, value.data(), value.size());
    }
    for (const auto& [name, path] : parts->files) {
      curl_mimepart* part = curl_mime_addpart(form.get());
      curl_mime_name(part, name.c_str());
      if (const CURLcode result = curl_mime_filedata(part, path.c_str()); result != CURLE_OK) return result;
    }
    set(CURLOPT_MIMEPOST, form.get());
  } else if (const auto* text = std::get_if<std::string>(&message.body)) {
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(text->size()));
    set(CURLOPT_POSTFIELDS, text->data());
  } else if (message.method != "GET") {
    set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t{0});  // tells the server that none will come
    set(CURLOPT_POSTFIELDS, "");
  }
  set(CURLOPT_CUSTOMREQUEST, message.method.c_str());
  return CURLE_OK;
}

void Connection::Exchange::set_proxy(const std::string& proxy, const Url& url) {
  if (!proxy.empty()) {
    set(CURLOPT_PROXY, proxy.c_str());
    set(CURLOPT_NOPROXY, "");  // or the environment could exempt this server
  } else if (const char* from_environment = proxy_in_capitals(url)) {
    set(CURLOPT_PROXY, from_environment);
  }
}

// Called with each line of the head, then with an empty one. Some heads come before that of the reply, and lines of
// the same kind may come after its body.
std::size_t Connection::Exchange::take_header(const char* line, std::size_t, std::size_t size,
                                              Exchange* exchange) try {
  const bool is_last = std::string_view(line, size).find_first_not_of("\r\n") == std::string_view::npos;
  const bool goes_on = !is_last || exchange->end_head();
  exchange->last_activity = std::chrono::steady_clock::now();
  return goes_on ? size : CURL_WRITEFUNC_ERROR;
} catch (const std::bad_alloc&) {
  return CURL_WRITEFUNC_ERROR;
}

// False when the receiver doesn't want the body.
bool Connection::Exchange::end_head() {
  if (intake || status() < 200) return true;
  intake = make_intake(status(), wanted);
  return intake->begin({status(), header("Content-Length"), header("Content-Range"), header("ETag")});
}

bool Connection::Exchange::is_silent_for(std::chrono::milliseconds longest) const {
  return longest.count() > 0 && std::chrono::steady_clock::now() - last_activity >= longest;
}

std::size_t Connection::Exchange::take_body(const char* data, std::size_t, std::size_t size,
                                            Exchange* exchange) try {
  const bool goes_on = exchange->intake->take({data, size});
  exchange->last_activity = std::chrono::steady_clock::now();
  return goes_on ? size : CURL_WRITEFUNC_ERROR;
} catch (const std::bad_alloc&) {  // which must not fly through libcurl
  return CURL_WRITEFUNC_ERROR;
}

Connection::Connection(const ConnectionSettings& settings)
    : settings_(settings), multi_(nullptr, curl_multi_cleanup), easy_(nullptr, curl_easy_cleanup) {
  start_libcurl();
  multi_.reset(curl_multi_init());
  easy_.reset(curl_easy_init());
  if (!multi_ || !easy_) throw std::bad_alloc();
}

Connection::~Connection() {
  const TlsGuard tls(has_used_tls_);
  if (tls.has_to_end()) {  // the system closes what is open
    (void)easy_.release();
    (void)multi_.release();
  }
  const SigpipeGuard guard;  // open connections are closed with a last message to the server
  easy_.reset();
  multi_.reset();
}

Expected<Reply, HttpClientError> Connection::send(const Message& message, Wanted wanted,
                                                  std::chrono::milliseconds timeout,
                                                  const std::stop_token& stop) {
  has_used_tls_ |= message.url.scheme == "https";
  Exchange exchange(easy_.get(), wanted);
  exchange.set(CURLOPT_URL, message.url.text.c_str());
  exchange.set(CURLOPT_PROTOCOLS_STR, "http,https");
  if (!settings_.user_agent.empty()) exchange.set(CURLOPT_USERAGENT, settings_.user_agent.c_str());
  exchange.set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(settings_.connect_timeout.count()));
  if (wanted.kind != Wanted::Stream) exchange.set(CURLOPT_TIMEOUT_MS, static_cast<long>(timeout.count()));
  exchange.set(CURLOPT_NOSIGNAL, 1L);    // other threads need theirs
  exchange.set(CURLOPT_QUICK_EXIT, 1L);  // doesn't wait for a name look-up that is given up
  exchange.set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  exchange.set(CURLOPT_OPENSOCKETFUNCTION, &open_socket);
  exchange.set(CURLOPT_HEADERFUNCTION, &Exchange::take_header);
  exchange.set(CURLOPT_HEADERDATA, &exchange);
  exchange.set(CURLOPT_WRITEFUNCTION, &Exchange::take_body);
  exchange.set(CURLOPT_WRITEDATA, &exchange);
  exchange.set(CURLOPT_ERRORBUFFER, exchange.cause.data());
  exchange.set_proxy(settings_.proxy, message.url);
  exchange.set_headers(message);
  if (const CURLcode result = exchange.set_body(message); result != CURLE_OK) {
    return Unexpected<HttpClientError>(HttpClientError::builder(curl_easy_strerror(result)));
  }
  return outcome(exchange, transfer(exchange, stop), without_secrets(message.url.text));
}

// CURLE_ABORTED_BY_CALLBACK stands for a stop, or for the exit of the process.
CURLcode Connection::transfer(const Exchange& exchange, const std::stop_token& stop) {
  const SigpipeGuard guard;
  const TlsGuard tls(has_used_tls_);
  const std::stop_callback at_stop(stop, [this] { curl_multi_wakeup(multi_.get()); });
  curl_multi_add_handle(multi_.get(), easy_.get());
  int running = 1;
  bool is_silent = false;
  while (!stop.stop_requested() && !tls.has_to_end()) {
    curl_multi_perform(multi_.get(), &running);
    is_silent = exchange.wanted.kind == Wanted::Stream && exchange.is_silent_for(settings_.timeout);
    const bool has_enough = exchange.intake && exchange.intake->has_enough();
    if (running == 0 || is_silent || has_enough) break;
    curl_multi_poll(multi_.get(), nullptr, 0, kLongestPoll, nullptr);
  }
  CURLcode result = is_silent ? CURLE_OPERATION_TIMEDOUT : CURLE_ABORTED_BY_CALLBACK;
  int further = 0;
  if (const CURLMsg* message = curl_multi_info_read(multi_.get(), &further)) result = message->data.result;
  curl_multi_remove_handle(multi_.get(), easy_.get());
  return result;
}

// libcurl calls it a success, too, when the connection closes within the head.
Expected<Reply, HttpClientError> Connection::outcome(const Exchange& exchange, CURLcode result,
                                                     const std::string& url) {
  const auto error = [](Failure failure, std::string detail) {
    return Unexpected<HttpClientError>(HttpClientError::request(failure, std::move(detail)));
  };
  const Intake* const intake = exchange.intake.get();
  if (intake && intake->is_settled()) result = CURLE_OK;
  if (result == CURLE_ABORTED_BY_CALLBACK) return error(Failure::Cancelled, "cancelled");
  if (!intake) {
    if (result == CURLE_OK) result = CURLE_RECV_ERROR;
    return error(failure_of(result), fmt::format("error sending request for url ({}): {}", url,
                                                 cause_of(result, exchange.cause.data())));
  }
  Reply reply{exchange.status(), {}, {}};
  if (result == CURLE_OK) {
    reply.body = reply_text(intake->body(), exchange.text(CURLINFO_CONTENT_TYPE));
    reply.redirect_to = exchange.text(CURLINFO_REDIRECT_URL);
  } else if (is_success(reply.status)) {  // a refusal counts without its body
    return error(result == CURLE_OPERATION_TIMEDOUT ? Failure::Timeout : Failure::Other,
                 fmt::format("error decoding response body for url ({})", url));
  }
  return reply;
}

}  // namespace talvo_sdk::http
