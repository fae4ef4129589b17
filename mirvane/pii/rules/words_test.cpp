// Words and windows at the edges of a text.
#include "pii/rules/words.h"

#include <gmock/gmock.h>

namespace talvo::nn {
namespace {

using testing::ElementsAre;

// Cutting a text into words and separators loses no byte, and windows taken by words or by bytes
// stop at the ends of the text, however much is asked for.
TEST(Words, AreSplitFromTheirSeparators) {
  EXPECT_THAT(split_with_separators("well, um—so-so!? x"),
              ElementsAre("well", ",", " ", "um", "—", "so", "-", "so", "!?", " ", "x"));
  EXPECT_THAT(split_with_separators(""), ElementsAre());
}

TEST(Words, WindowsEndWithTheText) {
  const std::string text = " one\ttwo  three ";
  // Byte 12 lies inside "three", so its first two letters count as a word; the double space comes
  // out single.
  EXPECT_EQ(last_n_words_before(text, 12, 2), "two th");
  EXPECT_EQ(last_n_words_before(text, 99, 9), "one two three");
  EXPECT_EQ(last_n_words_before(text, 1, 2), "");
  EXPECT_EQ(last_n_words_before(text, 12, -1), "");
  EXPECT_EQ(FirstWords(text, 2), " one\ttwo");
  EXPECT_EQ(FirstWords(text, 9), " one\ttwo  three");
  EXPECT_EQ(FirstWords(text, 0), "");
  EXPECT_EQ(BytesAround(text, {5, 8}, 99, 99), text);
  EXPECT_EQ(BytesAround(text, {5, 8}, -1, -1), "two");
}

}  // namespace
}  // namespace talvo::nn
