// Markers on their way through a redaction.
#include "pii/markers.h"

#include <gmock/gmock.h>

namespace talvo::nn {
namespace {

using testing::ElementsAre;

TEST(Markers, ComeBackWithBlanksAroundThem) {
  // Nothing is redacted between masking and restoring, so the only changes are the blanks set
  // around a marker: "a[<1>]b" gains one on each side, while "a [<DEL>] b" has them already and
  // gets no second pair.
  const std::pair<const char*, const char*> cases[] = {
      {"a [<DEL>] b", "a [<DEL>] b"},
      {"a[<1>]b", "a [<1>] b"},
      {"[<>][<[]>][<3>]", "[<>] [<[]>] [<3>]"},
      {"a[<a>b>]c[DEL]", "a[<a>b>]c[DEL]"},  // no markers
  };
  for (const auto& [text, restored] : cases) {
    const MaskedText masked = mask_markers(text);
    EXPECT_EQ(RestoreMarkers(masked.text, masked.markers, text), restored);
  }
}

TEST(Markers, AreCutOutOfSpans) {
  // The sentinels lie at bytes 4 to 6 and 10 to 12.
  const std::string text = "Ann [] Bo [] Cy";
  const auto split = [&text](std::size_t start, std::size_t end) {
    std::vector<std::string_view> parts;
    for (const Span& part : SplitAtSentinels({start, end}, text)) parts.push_back(part.In(text));
    return parts;
  };
  EXPECT_THAT(split(0, 15), ElementsAre("Ann", "Bo", "Cy"));
  EXPECT_THAT(split(0, 5), ElementsAre("Ann"));
  // Bytes 5 to 9 are "] Bo": half a sentinel is cut away as well as a whole one.
  EXPECT_THAT(split(5, 9), ElementsAre("Bo"));
  // No sentinel is touched here, so the blanks at both ends stay.
  EXPECT_THAT(split(6, 10), ElementsAre(" Bo "));
  EXPECT_THAT(split(4, 6), ElementsAre());
}

TEST(Markers, AreAlignedWithTheWordsThatAreLeft) {
  const struct {
    const char* stripped;
    const char* redacted;
    std::vector<std::size_t> word_counts;
    const char* restored;
  } cases[] = {
      {"hello  world", "hello world", {1, 1}, "hello| world"},
      {"a b c", "x  b  c", {1, 1, 1}, "x | b | c"},
      {"John Smith lives here", "[NAME] [NAME] lives here", {2, 2}, "[NAME] [NAME]| lives here"},
      // The first "is" belongs to the tag: all the words after it must come up again.
      {"it is Ann is it so", "[X] is it so", {4, 2}, "[X] is| it so"},
      {"a b", "[X]", {1, 1}, "[X]|"},
      {"a b", " a b", {0, 1, 0, 1}, " |a|| b"},
      {"a b c", "a", {2, 1}, "a|"},
      {"a", "", {0, 1}, "|"},
  };
  for (const auto& [stripped, redacted, word_counts, restored] : cases) {
    // There is one count for each segment, and no marker follows the last segment, hence one
    // marker fewer than counts. With {2, 2} the marker stands after the second word.
    const std::vector<std::string> markers(word_counts.size() - 1, "|");
    EXPECT_EQ(restore_markers_by_alignment(stripped, redacted, word_counts, markers), restored);
  }
}

}  // namespace
}  // namespace talvo::nn
