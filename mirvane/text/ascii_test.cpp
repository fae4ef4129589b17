// Letter case and trimming leave bytes outside ASCII as they are.
#include "text/ascii.h"

#include <gtest/gtest.h>

namespace talvo::nn {
namespace {

TEST(Ascii, ChangesLettersAndOuterWhiteSpaceAlone) {
  EXPECT_EQ(to_lower("AZ[@ \xC3\x89z"), "az[@ \xC3\x89z");
  EXPECT_EQ(to_upper("az{` \xC3\xA9Z"), "AZ{` \xC3\xA9Z");
  EXPECT_EQ(trim("\t\r\n\v\f a  b\xC2\xA0 "), "a  b\xC2\xA0");
  EXPECT_EQ(trim(" \t "), "");
  EXPECT_EQ(trim(""), "");
}

}  // namespace
}  // namespace talvo::nn
