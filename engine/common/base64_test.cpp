// Encoding in both alphabets, and what the decoder lets pass and what not.
#include "common/base64.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

namespace talvo {
namespace {

TEST(Base64, EncodesWithEitherAlphabet) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}, {"\xFB\xFF", "+/8="}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(base64_encode(bytes), text);
    EXPECT_EQ(base64_decode(text), bytes);
  }
  EXPECT_EQ(base64_encode("\xFB\xFF", true), "-_8.");
  EXPECT_EQ(base64_encode_pem(std::string(48, 'a')).find('\n'), std::string::npos);
  EXPECT_EQ(base64_encode_pem(std::string(49, 'a')).substr(63), "h\nYQ==");
  EXPECT_EQ(base64_encode_mime(std::string(58, 'a')).find('\n'), 76u);
}

TEST(Base64, DecodesWhatOthersWrite) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"-_8.", "\xFB\xFF"}, {"Zg", "f"}, {"Zg=", "f"}, {"Zg==Zg==", "ff"}, {"Zg=X", "f"}};
  for (const auto& [text, bytes] : cases) EXPECT_EQ(base64_decode(text), bytes) << text;
  EXPECT_EQ(base64_decode("Zm\n9v\n", true), "foo");
}

TEST(Base64, RefusesOtherTexts) {
  for (const char* text : {"Zm 9v", "=Zg=", "Zm9v\r\nZm9v", "Zg\xFF\xFF"}) {
    EXPECT_THROW(base64_decode(text, true), std::runtime_error) << text;
  }
  EXPECT_THROW(base64_decode("Zm9v\n"), std::out_of_range);
}

TEST(Base64, DecodesNumbers) {
  EXPECT_EQ(base64_decode_toVector<float>("AACAPwAAAMA="), std::vector({1.f, -2.f}));
  EXPECT_TRUE(base64_decode_toVector<float>("").empty());
  try {
    base64_decode_toVector<float>("AAAA");
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "Decoded data size 3 is not a multiple of type size 4");
  }
}

}  // namespace
}  // namespace talvo
