// The transfer runs in libcurl's loop for many, because only that one can be woken for a stop.
#include "common/app_config/http_transfer.h"

#include <curl/curl.h>

#include <algorithm>
#include <memory>
#include <new>

namespace talvo {
namespace {

constexpr long kMostRedirections = 10;

template <typename T, auto Release>
using Owned = std::unique_ptr<T, std::integral_constant<decltype(Release), Release>>;

struct Body {
  static std::size_t Take(const char* data, std::size_t, std::size_t size, Body* body) try {
    body->text.append(data, std::min(size, body->limit + 1 - body->text.size()));
    return body->IsTooLong() ? CURL_WRITEFUNC_ERROR : size;
  } catch (const std::bad_alloc&) {  // libcurl is C, and lets no exception through
    return CURL_WRITEFUNC_ERROR;
  }
  bool IsTooLong() const { return text.size() > limit; }

  const std::size_t limit;
  std::string text;
};

Owned<curl_slist, curl_slist_free_all> HeaderList(const std::vector<std::string>& lines) {
  Owned<curl_slist, curl_slist_free_all> list;
  for (const std::string& line : lines) {
    curl_slist* const first = curl_slist_append(list.get(), line.c_str());
    if (!first) throw std::bad_alloc();
    if (!list) list.reset(first);
  }
  return list;
}

void Configure(CURL* easy, const HttpRequest& request) {
  const bool plain = request.url.starts_with("http:");
  curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(easy, CURLOPT_REDIR_PROTOCOLS_STR, plain ? "http,https" : "https");
  curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, 1L);
  curl_easy_setopt(easy, CURLOPT_MAXREDIRS, kMostRedirections);
  curl_easy_setopt(easy, CURLOPT_PROXY, request.proxy.c_str());
  curl_easy_setopt(easy, CURLOPT_NOPROXY, "");  // the environment exempts nobody from a proxy that is named
  curl_easy_setopt(easy, CURLOPT_TIMEOUT_MS, static_cast<long>(request.timeout.count()));
  curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request.connect_timeout.count()));
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);    // signals are the host's
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // a stop doesn't wait for the name server
  if (request.post) curl_easy_setopt(easy, CURLOPT_POSTFIELDS, "");
}

CURLcode Run(CURL* easy, const std::stop_token& stop) {
  const Owned<CURLM, curl_multi_cleanup> loop(curl_multi_init());
  if (!loop || curl_multi_add_handle(loop.get(), easy) != CURLM_OK) return CURLE_OUT_OF_MEMORY;
  const std::stop_callback wake(stop, [&] { curl_multi_wakeup(loop.get()); });
  int running = 0;
  while (!stop.stop_requested() && curl_multi_perform(loop.get(), &running) == CURLM_OK && running > 0)
    curl_multi_poll(loop.get(), nullptr, 0, 1000, nullptr);
  int unread = 0;
  const CURLMsg* const done = curl_multi_info_read(loop.get(), &unread);
  const CURLcode result = done ? done->data.result : CURLE_ABORTED_BY_CALLBACK;
  curl_multi_remove_handle(loop.get(), easy);
  return result;
}

}  // namespace

HttpResponse SendHttpRequest(const HttpRequest& request, const std::stop_token& stop) {
  const auto headers = HeaderList(request.headers);
  Body body{.limit = request.max_body_size};
  const Owned<CURL, curl_easy_cleanup> easy(curl_easy_init());
  if (!easy) throw std::bad_alloc();
  Configure(easy.get(), request);
  curl_easy_setopt(easy.get(), CURLOPT_HTTPHEADER, headers.get());
  curl_easy_setopt(easy.get(), CURLOPT_WRITEFUNCTION, &Body::Take);
  curl_easy_setopt(easy.get(), CURLOPT_WRITEDATA, &body);

  const CURLcode result = Run(easy.get(), stop);
  if (result != CURLE_OK && !body.IsTooLong())
    return {.error_code = result, .error = curl_easy_strerror(result)};
  long status = 0;
  curl_easy_getinfo(easy.get(), CURLINFO_RESPONSE_CODE, &status);
  return {.status = static_cast<int>(status), .body = std::move(body.text)};
}

}  // namespace talvo
