// Takes addresses apart by means of libcurl, which also carries the requests: so both read them alike.
#include "utils/http/url.h"

#include <curl/curl.h>

#include <memory>

#include "utils/text/unicode.h"

namespace talvo_sdk::http {
namespace {

std::string part(CURLU* url, CURLUPart which, unsigned flags = 0) {
  char* text = nullptr;
  if (curl_url_get(url, which, &text, flags) != CURLUE_OK) return "";
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
  return text;
}

}  // namespace

Expected<Url, std::string> Url::parse(const std::string& text) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  const CURLUcode result =
      curl_url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_URLENCODE | CURLU_NON_SUPPORT_SCHEME);
  if (result != CURLUE_OK) return Unexpected<std::string>(curl_url_strerror(result));
  Url parsed{part(url.get(), CURLUPART_URL), text::to_lower(part(url.get(), CURLUPART_SCHEME)), ""};
  parsed.origin = parsed.scheme + "://" + text::to_lower(part(url.get(), CURLUPART_HOST));
  const std::string port = part(url.get(), CURLUPART_PORT, CURLU_NO_DEFAULT_PORT);
  if (!port.empty()) parsed.origin += ":" + port;
  return parsed;
}

std::string without_secrets(std::string_view url) {
  std::string text(url.substr(0, url.find_first_of("?#")));
  const std::size_t slashes = text.find("//");
  const std::size_t host = slashes == std::string::npos ? 0 : slashes + 2;
  const std::size_t at = text.substr(0, text.find('/', host)).rfind('@');
  if (at != std::string::npos && at >= host) text.erase(host, at + 1 - host);
  return text;
}

}  // namespace talvo_sdk::http
