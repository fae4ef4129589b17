// The rules for headers and redirects.
#include "utils/http/message.h"

#include <algorithm>

#include "utils/text/unicode.h"

namespace talvo_sdk::http {
namespace {

// Header names match whatever their case. The sizes are compared first, so names of unequal length
// are told apart without lowering either.
bool same_name(std::string_view one, std::string_view other) {
  return one.size() == other.size() && text::to_lower(one) == text::to_lower(other);
}

}  // namespace

bool is_header_name(std::string_view name) {
  constexpr std::string_view kAllowed =
      "!#$%&'*+-.^_`|~0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  return !name.empty() && name.find_first_not_of(kAllowed) == std::string_view::npos;
}

bool is_header_value(std::string_view value) {
  // Without unsigned char, bytes from 0x80 on could be negative and fail the range check. CR, LF
  // and NUL are refused, while a tab and an empty value pass.
  return std::ranges::all_of(value, [](unsigned char c) { return c == '\t' || (c >= 0x20 && c != 0x7F); });
}

bool has_header(const Headers& headers, std::string_view name) {
  return std::ranges::any_of(headers, [&](const auto& header) { return same_name(header.first, name); });
}

Message redirected(Message message, int status, Url url) {
  // What tells who the user is stays with the server that it was meant for.
  if (url.origin != message.url.origin) {
    // A list of what may stay, so Authorization, Cookie and headers with unfamiliar names all go.
    // The origin holds scheme and port too: going from https to http on the same host drops them
    // as well.
    std::erase_if(message.headers, [](const auto& header) {
      return !same_name(header.first, "Accept") && !same_name(header.first, "Content-Type") &&
             !same_name(header.first, "Range");
    });
  }
  // A POST answered with 302 goes on as a GET without body or Content-Type; with 307 it is sent
  // again unchanged.
  const bool repeats = status == 307 || status == 308 || message.method == "GET";
  if (!repeats) {
    message.method = "GET";
    message.body = {};
    std::erase_if(message.headers,
                  [](const auto& header) { return same_name(header.first, "Content-Type"); });
  }
  message.url = std::move(url);
  return message;
}

}  // namespace talvo_sdk::http
