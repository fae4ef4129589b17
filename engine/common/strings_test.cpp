// Edges of the text operations, and versions.
#include "common/strings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/version.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::string Changed(void change(std::string&), std::string text) {
  change(text);
  return text;
}

std::string Replaced(std::string text, std::string_view pattern, std::string_view replacement) {
  ReplaceAll(text, pattern, replacement);
  return text;
}

TEST(Strings, SplitDropsAnEmptyEnd) {
  EXPECT_THAT(Split("a..b.", '.'), ElementsAre("a", "", "b"));
  EXPECT_THAT(Split(".a", '.'), ElementsAre("", "a"));
  EXPECT_THAT(Split("", '.'), IsEmpty());
}

TEST(Strings, ChangeInPlace) {
  EXPECT_EQ(Changed(Trim, " \t\v\f\r\n\xA0 a b \xFF \n"), "\xA0 a b \xFF");
  EXPECT_EQ(Changed(Trim, " \n "), "");
  EXPECT_EQ(Changed(ToLower, "OB-NC\xC4"), "ob-nc\xC4");
  EXPECT_EQ(Changed(ToUpper, "ob-nc\xE4"), "OB-NC\xE4");
  EXPECT_EQ(Replaced("a b  c", " ", "_"), "a_b__c");
  EXPECT_EQ(Replaced("aaa", "a", "aa"), "aaaaaa");
  EXPECT_EQ(Replaced("aaa", "", "b"), "aaa");
}

TEST(Strings, CompareWithoutCase) {
  EXPECT_TRUE(CompareCaseInsensitive("Headset", "hEADSET"));
  EXPECT_FALSE(CompareCaseInsensitive("Headset", "Headsets"));
}

TEST(Version, ReadsUpToFourNumbers) {
  const auto numbers = [](const char* text) {
    const Version version(text);
    return std::vector{version.major, version.minor, version.patch, version.build};
  };
  EXPECT_THAT(numbers("1.2.3.4.5"), ElementsAre(1, 2, 3, 4));
  EXPECT_THAT(numbers("1.x.3"), ElementsAre(1, 0, 0, 0));
  EXPECT_THAT(numbers("2a.7"), ElementsAre(2, 7, 0, 0));
  EXPECT_THAT(numbers("4.3000000000.1"), ElementsAre(4, 0, 0, 0));
  EXPECT_THAT(numbers(""), ElementsAre(0, 0, 0, 0));
}

TEST(Version, ComparesNumbersNotTexts) {
  EXPECT_GT(Version("1.10"), Version("1.9"));
  EXPECT_EQ(Version("1.2"), Version("1.2.0.0"));
  EXPECT_LT(Version("1.2.9"), Version("2.0"));
}

}  // namespace
}  // namespace talvo
