// The texts of errors.
#include "utils/http/http_client_error.h"

#include <fmt/format.h>

#include "utils/json/json.h"
#include "utils/text/http_status.h"

namespace talvo_sdk::http {

using Kind = HttpClientError::Kind;

std::string status_text(int status) {
  const std::string_view phrase = text::reason_phrase(status);
  return fmt::format("{} {}", status, phrase.empty() ? "<unknown status code>" : phrase);
}

bool HttpClientError::is_page() const {
  const std::size_t begin = detail.find_first_not_of(" \t\r\n");
  return kind == Kind::HttpError && begin != detail.npos && detail[begin] == '<';
}

std::string HttpClientError::text() const {
  switch (kind) {
    case Kind::HttpError:
      return fmt::format("Request failed with status {}: {}", status_text(status), detail);
    case Kind::RequestError:
      return "Request failed: " + detail;
    case Kind::ParseError:
      return "Failed to parse response body: " + detail;
    case Kind::InvalidHeaderName:
      return "Invalid header name: " + detail;
    case Kind::InvalidHeaderValue:
      return "Invalid header value: " + detail;
  }
  return detail;
}

static json::EnumNames json_names(Kind) {
  static constexpr json::EnumName kNames[] = {{Kind::HttpError, "HttpError"},
                                              {Kind::RequestError, "RequestError"},
                                              {Kind::ParseError, "ParseError"},
                                              {Kind::InvalidHeaderName, "InvalidHeaderName"},
                                              {Kind::InvalidHeaderValue, "InvalidHeaderValue"}};
  return kNames;
}

void write_debug(json::DebugText& out, const HttpClientError& error) {
  const std::string_view name = json::enum_name(static_cast<int>(error.kind), json_names(error.kind)).name;
  if (error.kind == Kind::HttpError) {
    out.text += fmt::format("{} {{ status: {}, body: <{} bytes> }}", name, error.status, error.detail.size());
  } else {
    out.text += fmt::format("{}({})", name, json::debug(error.detail));
  }
}

}  // namespace talvo_sdk::http
