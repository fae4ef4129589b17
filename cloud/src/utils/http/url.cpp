// Takes addresses apart by means of libcurl, which also carries the requests: so both read them alike.
#include "utils/http/url.h"

#include <curl/curl.h>

#include <algorithm>
#include <array>
#include <memory>

#include "utils/text/unicode.h"

namespace talvo_sdk::http {
namespace {

// A part that the address lacks and a failed call both give an empty string. The text is libcurl's
// allocation, so the owner frees it with curl_free once it has been copied into the result.
std::string part(CURLU* url, CURLUPart which, unsigned flags = 0) {
  char* text = nullptr;
  if (curl_url_get(url, which, &text, flags) != CURLUE_OK) return "";
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
  return text;
}

}  // namespace

Expected<Url, std::string> Url::parse(const std::string& text) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  // CURLU_NON_SUPPORT_SCHEME lets through schemes that libcurl has no handler for, so the callers
  // have to check the scheme themselves, as parse_proxy does.
  const CURLUcode result =
      curl_url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_URLENCODE | CURLU_NON_SUPPORT_SCHEME);
  if (result != CURLUE_OK) return Unexpected<std::string>(curl_url_strerror(result));
  const std::string host = part(url.get(), CURLUPART_HOST);
  if (host.empty()) return Unexpected<std::string>("No host part in the URL");
  Url parsed{part(url.get(), CURLUPART_URL), text::to_lower(part(url.get(), CURLUPART_SCHEME)),
             text::to_lower(host), ""};
  parsed.origin = parsed.scheme + "://" + parsed.host;
  const std::string port = part(url.get(), CURLUPART_PORT, CURLU_NO_DEFAULT_PORT);
  if (!port.empty()) parsed.origin += ":" + port;
  return parsed;
}

// libcurl writes hosts in one way: "127.1" has become "127.0.0.1" here.
bool is_loopback(std::string_view host) {
  // The check for digits and dots keeps out names such as "127.example.com", which may belong to
  // any machine.
  const bool is_ipv4 = host.find_first_not_of("0123456789.") == std::string_view::npos;
  return host == "localhost" || host == "[::1]" || (is_ipv4 && host.starts_with("127."));
}

Expected<std::string, std::string> parse_proxy(const std::string& text) {
  constexpr std::array<std::string_view, 6> kSchemes = {"http",    "https",  "socks4",
                                                        "socks4a", "socks5", "socks5h"};
  const auto url = Url::parse(text.find("://") == std::string::npos ? "http://" + text : text);
  if (!url) return Unexpected<std::string>(url.error());
  if (std::ranges::count(kSchemes, url->scheme) == 0) return Unexpected<std::string>("unknown kind of proxy");
  return url->text;
}

std::string without_secrets(std::string_view url) {
  // Query and fragment go first, so that an "@" or "/" in them can't be mistaken for part of the
  // address.
  std::string text(url.substr(0, url.find_first_of("?#")));
  const std::size_t slashes = text.find("//");
  const std::size_t host = slashes == std::string::npos ? 0 : slashes + 2;
  const std::size_t at = text.substr(0, text.find('/', host)).rfind('@');
  if (at != std::string::npos && at >= host) text.erase(host, at + 1 - host);
  return text;
}

}  // namespace talvo_sdk::http
