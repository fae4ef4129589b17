// Escapes texts for URLs and forms. libcurl's escaping is neither of the two: it has one set of safe
// characters for all uses and writes a blank as "%20".
#include "utils/text/url_encoding.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

namespace talvo_sdk::text {
namespace {

bool is_ascii_letter_or_digit(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

std::string escape(std::string_view text, std::string_view safe_marks) {
  std::string escaped;
  for (const char c : text) {
    if (is_ascii_letter_or_digit(c) || safe_marks.find(c) != std::string_view::npos) {
      escaped += c;
    } else {
      fmt::format_to(std::back_inserter(escaped), "%{:02X}", static_cast<unsigned char>(c));
    }
  }
  return escaped;
}

}  // namespace

std::optional<std::string> encode_path_segment(std::string_view text) {
  if (text == "." || text == "..") return std::nullopt;
  return escape(text, "-._~");
}

std::string encode_form_text(std::string_view text) {
  std::string escaped = escape(text, "*-._ ");
  std::ranges::replace(escaped, ' ', '+');
  return escaped;
}

std::string encode_form(const std::vector<std::pair<std::string, std::string>>& fields) {
  std::string form;
  for (const auto& [name, value] : fields) {
    if (!form.empty()) form += '&';
    form += encode_form_text(name) + '=' + encode_form_text(value);
  }
  return form;
}

}  // namespace talvo_sdk::text
