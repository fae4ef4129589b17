// Unicode rules, and bytes that are no Unicode at all.
#include "utils/text/unicode.h"

#include <gtest/gtest.h>

namespace talvo_sdk::text {
namespace {

TEST(Unicode, ReplacesWhatIsNotUtf8) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", ""},
      {"aß€😀", "aß€😀"},
      {"\xFF", "\uFFFD"},
      {"a\xE2\x82z", "a\uFFFDz"},              // a cut-off character is replaced once
      {"\xF0\x9F\x98", "\uFFFD"},              // also at the end
      {"\xC0\xAF", "\uFFFD\uFFFD"},            // an overlong slash stays no slash
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},  // half of a surrogate pair
      {"\xFF"
       "ab\xFE"
       "c",
       "\uFFFDab\uFFFDc"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(to_valid_utf8(bytes), text);
}

TEST(Unicode, TrimsAllWhiteSpace) {
  EXPECT_EQ(trim(" \t\r\n\u00A0\u3000 Agent One \u2028"), "Agent One");
  EXPECT_EQ(trim("ab"), "ab");
  EXPECT_EQ(trim(" \u00A0 "), "");
  EXPECT_EQ(trim(""), "");
  EXPECT_EQ(trim(" \xFF "), "\xFF");
  EXPECT_EQ(trim("\u200Bx"), "\u200Bx");  // a zero-width space is none
}

TEST(Unicode, MapsCaseInFull) {
  EXPECT_EQ(to_upper("ab12 straße éi"), "AB12 STRASSE ÉI");
  EXPECT_EQ(to_lower("HTTP 429 ÄΩI"), "http 429 äωi");
  EXPECT_EQ(to_upper("a\xFFz"), "A\uFFFDZ");
}

}  // namespace
}  // namespace talvo_sdk::text
