// Outside texts in URLs and forms can't leave their place.
#include "utils/text/url_encoding.h"

#include <gtest/gtest.h>

namespace talvo_sdk::text {
namespace {

TEST(UrlEncoding, KeepsAnyIdInOnePathSegment) {
  EXPECT_EQ(encode_path_segment("a/b?c=1"), "a%2Fb%3Fc%3D1");
  EXPECT_EQ(encode_path_segment("Az09-._~"), "Az09-._~");
  // "ü" is escaped byte by byte, and the line feed keeps its leading zero as "%0A".
  EXPECT_EQ(encode_path_segment("ü +%\n*"), "%C3%BC%20%2B%25%0A%2A");
  EXPECT_EQ(encode_path_segment("..."), "...");
  EXPECT_EQ(encode_path_segment(""), "");
  EXPECT_EQ(encode_path_segment("."), std::nullopt);
  EXPECT_EQ(encode_path_segment(".."), std::nullopt);
}

TEST(UrlEncoding, WritesForms) {
  // Forms treat "~" and "*" the other way round from path segments.
  EXPECT_EQ(encode_form_text("a b&c~*-._ü"), "a+b%26c%7E*-._%C3%BC");
  // A literal "+" must become "%2B", or it would be read back as a blank. The empty value still
  // keeps its "=".
  EXPECT_EQ(encode_form({{"scope", "openid+profile"}, {"a=b", "c d"}, {"token", ""}}),
            "scope=openid%2Bprofile&a%3Db=c+d&token=");
  EXPECT_EQ(encode_form({}), "");
}

}  // namespace
}  // namespace talvo_sdk::text
