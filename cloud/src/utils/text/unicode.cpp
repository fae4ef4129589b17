// Unicode texts, by means of ICU.
#include "utils/text/unicode.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

#include <algorithm>

namespace talvo_sdk::text {
namespace {

// Reads the character at `position` and moves behind it; negative for a sequence that is not UTF-8.
UChar32 next_character(std::string_view text, std::size_t& position) {
  UChar32 character = 0;
  U8_NEXT(text.data(), position, text.size(), character);
  return character;
}

icu::UnicodeString to_icu(std::string_view text) {
  // Conversion turns ill-formed sequences into U+FFFD on the way in, so the case mappings need no
  // check of their own.
  return icu::UnicodeString::fromUTF8({text.data(), static_cast<std::int32_t>(text.size())});
}

std::string from_icu(const icu::UnicodeString& text) {
  std::string bytes;
  return text.toUTF8String(bytes);
}

}  // namespace

std::string to_valid_utf8(std::string_view bytes) {
  std::string text;
  std::size_t copied = 0;
  // Valid bytes are copied in runs, only once a bad sequence or the end is reached. For FF 61 62
  // FE 63, the run "ab" is copied at FE, and "c" after the loop.
  for (std::size_t position = 0; position < bytes.size();) {
    const std::size_t start = position;
    if (next_character(bytes, position) >= 0) continue;
    text.append(bytes.substr(copied, start - copied)).append("\uFFFD");
    copied = position;
  }
  return text.append(bytes.substr(copied));
}

std::string trim(std::string_view text) {
  // Both start at the end, so a text of nothing but white space yields an empty range.
  std::size_t first = text.size();
  std::size_t last = text.size();
  for (std::size_t position = 0; position < text.size();) {
    const std::size_t start = position;
    // A malformed sequence gives a negative value, which is no white space, so its bytes are kept
    // as they are.
    if (u_isUWhiteSpace(next_character(text, position))) continue;
    first = std::min(first, start);
    last = position;
  }
  return std::string(text.substr(first, last - first));
}

std::string to_upper(std::string_view text) {
  // The root locale keeps the result independent of the machine's language; Turkish rules, for
  // one, would map "i" differently.
  return from_icu(to_icu(text).toUpper(icu::Locale::getRoot()));
}

std::string to_lower(std::string_view text) {
  return from_icu(to_icu(text).toLower(icu::Locale::getRoot()));
}

}  // namespace talvo_sdk::text
