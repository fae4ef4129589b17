// Finds the character set and leaves the rest to ICU.
#include "utils/http/reply_text.h"

#include <unicode/unistr.h>

#include "utils/text/unicode.h"

namespace talvo_sdk::http {
namespace {

// "iso-8859-1" from `text/plain; Charset="iso-8859-1"`
std::string charset_of(std::string_view content_type) {
  constexpr std::string_view kName = "charset=";
  const std::string lower = text::to_lower(content_type);
  const std::size_t name = lower.find(kName);
  if (name == std::string::npos) return "utf-8";
  std::string charset = lower.substr(name + kName.size());
  charset.resize(std::min(charset.size(), charset.find(';')));
  std::erase(charset, '"');
  if (charset.find('/') != std::string::npos) return "utf-8";  // ICU would take it for a path
  return text::trim(charset);
}

}  // namespace

std::string reply_text(std::string_view body, std::string_view content_type) {
  const std::string charset = charset_of(content_type);
  if (charset != "utf-8" && !charset.empty()) {
    const icu::UnicodeString decoded(body.data(), static_cast<std::int32_t>(body.size()), charset.c_str());
    std::string text;
    if (!decoded.isBogus()) return decoded.toUTF8String(text);
  }
  return text::to_valid_utf8(body);
}

}  // namespace talvo_sdk::http
