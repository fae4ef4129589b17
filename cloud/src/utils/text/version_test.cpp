// Semantic versions: which texts are one, and in which order they stand.
#include "utils/text/version.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace talvo_sdk::text {
namespace {

TEST(Version, ReadsItsPartsAndWritesThemBack) {
  const auto version = Version::parse("1.20.3-beta.1-x+0042.a");
  ASSERT_TRUE(version);
  EXPECT_EQ(*version, (Version{1, 20, 3, "beta.1-x", "0042.a"}));
  // The last text holds the largest 64-bit number; one more is refused in the next test.
  for (const char* text : {"1.20.3-beta.1-x+0042.a", "0.0.0", "2.0.1+b-1", "18446744073709551615.0.0"}) {
    EXPECT_EQ(Version::parse(text).value().to_string(), text);
  }
}

TEST(Version, RefusesEverythingElse) {
  // "1.-2.3" fails on its count of numbers: everything from the "-" on is taken as a pre-release,
  // which leaves "1." in front. "1.2.3+a+b" fails because the second "+" stays in the build
  // metadata.
  for (const char* text : {"", "1.2", "1.2.3.4", "v1.2.3", " 1.2.3", "1.2.3 ", "1..3", "01.2.3", "1.-2.3",
                           "+1.2.3", "18446744073709551616.0.0", "1.2.3-", "1.2.3+", "1.2.3-a..b", "1.2.3-01",
                           "1.2.3-ä", "1.2.3+a+b", "1.2.3+a_b"}) {
    EXPECT_FALSE(Version::parse(text)) << text;
  }
}

TEST(Version, OrdersThemAll) {
  // Strictly ascending, with no two equal. The pre-release of twenty nines doesn't fit into 64
  // bits, so it shows that identifiers are compared as text.
  const char* ascending[] = {
      "0.9.10",      "1.0.0-1",       "1.0.0-2",       "1.0.0-10",   "1.0.0-99999999999999999999",
      "1.0.0-alpha", "1.0.0-alpha.1", "1.0.0-alpha.b", "1.0.0-beta", "1.0.0",
      "1.0.0+1",     "1.0.0+01",      "1.0.0+2",       "1.0.0+a",    "1.0.0+a.0",
      "1.0.1-a",     "1.9.0",         "1.10.0"};
  for (const char* left : ascending) {
    for (const char* right : ascending) {
      // Each pair is tried in both directions, and each version with itself. The positions in the
      // array give the expected order.
      EXPECT_EQ(Version::parse(left).value() <=> Version::parse(right).value(),
                std::find(ascending, std::end(ascending), left) <=>
                    std::find(ascending, std::end(ascending), right))
          << left << " and " << right;
    }
  }
}

}  // namespace
}  // namespace talvo_sdk::text
