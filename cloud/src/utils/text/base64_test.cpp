// Base64: what an encoder writes is read back, and nothing else is.
#include "utils/text/base64.h"

#include <gtest/gtest.h>

namespace talvo_sdk::text {
namespace {

using namespace std::string_view_literals;

TEST(Base64, WritesAndReadsEveryLength) {
  // The suffix `sv` keeps the length of the literal that begins with a null byte; read as a C
  // string it would be empty. The last case splits into 62, 63, 62, 63, the two values on which
  // the alphabets differ.
  const std::pair<std::string_view, std::string_view> cases[] = {{"", ""},
                                                                 {"f", "Zg=="},
                                                                 {"fo", "Zm8="},
                                                                 {"foo", "Zm9v"},
                                                                 {"\0\xFF\x10\x83"sv, "AP8Qgw=="},
                                                                 {"\xFB\xFF\xBF", "+/+/"}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(base64_encode(bytes), text);
    EXPECT_EQ(base64_decode(text), bytes);
  }
}

TEST(Base64, RefusesWhatNoEncoderWrites) {
  // "Zh==" and "Zm9=" have the right length and padding, but their last characters carry bits that
  // belong to no byte.
  for (const char* text : {"Zg", "Zg=", "Zg===", "=", "====", "Z===", "Zg==Zg==", "Z=g=", "Zm9v\n", " Zm9v",
                           "Zm 9", "Zm9vYm-_", "Zh==", "Zm9=", "%%%%"}) {
    EXPECT_FALSE(base64_decode(text)) << text;
  }
}

TEST(Base64, ReadsTheUrlAlphabetWithoutPadding) {
  EXPECT_EQ(base64url_decode("-_-_"), "\xFB\xFF\xBF");
  EXPECT_EQ(base64url_decode("Zg"), "f");
  EXPECT_EQ(base64url_decode(""), "");
  // "Z" holds only 6 bits, and "Zh" leaves a stray one. Padding is refused as a foreign character.
  for (const char* text : {"Zg==", "Z", "Zh", "+/+/", "Zm9v."}) EXPECT_FALSE(base64url_decode(text)) << text;
}

}  // namespace
}  // namespace talvo_sdk::text
