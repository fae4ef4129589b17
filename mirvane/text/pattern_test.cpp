// Patterns give what std::regex gives for the same ECMAScript expression, on texts short enough for it.
#include "text/pattern.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>
#include <regex>
#include <string>
#include <vector>

namespace talvo::nn {
namespace {

// Every match with its groups, e.g. "3-7(3-5)(-)".
std::string Describe(const Pattern::Match& match, std::size_t groups) {
  // The whole match is told by its offsets and each group by its text. A group that took no part
  // and one that matched nothing therefore look alike: "(a)|(b)|." on "b" gives "0-1()(b)" here
  // and from std::regex.
  std::string text = fmt::format("{}-{}", match.Start(), match.End());
  for (std::size_t i = 1; i <= groups; ++i) text += fmt::format("({})", match.Text(i));
  return text;
}

std::string Describe(const std::smatch& match) {
  std::string text = fmt::format("{}-{}", match.position(), match.position() + match.length());
  for (std::size_t i = 1; i < match.size(); ++i) text += fmt::format("({})", match.str(i));
  return text;
}

// The seed is fixed, so every run tests the same texts and a failure can be repeated. A text has 0
// to 11 pieces, the empty text included. The last piece is one letter of two bytes, which both
// sides have to take as two characters.
std::vector<std::string> RandomTexts(int count) {
  const std::vector<std::string> pieces = {"a", "b",  "B", "an", "in", "7", "42", " ", "  ", ",",
                                           ".", "\n", "-", "_",  "@",  "[", "ID", "]", "\t", "\xC3\xA9"};
  std::mt19937 random(1);
  std::vector<std::string> texts;
  for (int i = 0; i < count; ++i) {
    std::string& text = texts.emplace_back();
    for (auto length = random() % 12; length > 0; --length) text += pieces[random() % pieces.size()];
  }
  return texts;
}

TEST(Pattern, AgreesWithStdRegex) {
  const std::vector<std::string> texts = RandomTexts(300);
  for (const std::string expression : {
           R"(\b(?:a|an|in)\b)",
           R"(([A-Za-z0-9])\s+(at|in|b)\s+([A-Za-z0-9]))",
           R"(^\s*(?:an?|b)\b\s*[.!?]?\s*$)",
           R"((\w)\W*\1)",
           R"((a)|(b)|.)",
           R"([a-z]+(?=[^a-z])|\d+(?!\w))",
           R"(\[([A-Z_0-9]+)\](?:[\s,.()-@]+\[[A-Z]+\])*)",
           R"((\S+(?:\s+\S+){0,2}?)\s*[-_@]\s*)",
           R"(\s*([_@#\-/!])\s*)",
           R"((\s+|[,\.!?;:\x2D\xE2\x80\x94]+))",
           R"([^\w\s]{2,}|\D{3})",
           R"(\d*)",
       }) {
    for (const bool ignore_case : {false, true}) {
      const std::regex expected(
          expression, ignore_case ? std::regex::ECMAScript | std::regex::icase : std::regex::ECMAScript);
      const Pattern pattern(expression, ignore_case ? Pattern::Case::kIgnore : Pattern::Case::kDistinguish);
      for (const std::string& text : texts) {
        SCOPED_TRACE(fmt::format("/{}/{} on \"{}\"", expression, ignore_case ? "i" : "", text));
        std::vector<std::string> all, all_expected;
        // A Match fills in an empty group for a number the pattern doesn't have, so it can't tell
        // how many there are. The count comes from std::regex.
        for (const Pattern::Match& match : pattern.FindAll(text))
          all.push_back(Describe(match, expected.mark_count()));
        for (std::sregex_iterator match(text.begin(), text.end(), expected), end; match != end; ++match) {
          all_expected.push_back(Describe(*match));
        }
        ASSERT_EQ(all, all_expected);
        ASSERT_EQ(pattern.MatchWhole(text).has_value(), std::regex_match(text, expected));
        // Besides the groups this holds the odd cases: "$$", an unknown "$x" and a lone "$" at the
        // end, which both stay as written. For "(a)|(b)|." each "a" becomes "<a$a$x>$", with
        // nothing for the second group.
        const std::string format = "<$1$$$&$x$2>$";
        ASSERT_EQ(pattern.Replace(text, format), std::regex_replace(text, expected, format));
      }
    }
  }
}

TEST(Pattern, RefusesWhatTheGrammarDoesNotKnow) {
  for (const char* bad :
       {"(?<!a)b", "(?<=a)b", "(?i)a", "a(?>b)", "(?", "(*UTF)a", "(a", "a)(b", "[a", "a{2,1}", "*a"}) {
    EXPECT_THROW(Pattern{bad}, PatternError) << bad;
  }
  // Here the same characters are harmless: after a backslash or inside brackets "(?" opens no
  // group. The optional "(" takes the first one, the bracket the second, then comes "a"; "b" is
  // only looked at.
  EXPECT_EQ(Pattern(R"(\(?[(?<](?:a)(?=b)(?!c))").Find("((ab")->Text(), "((a");
}

TEST(Pattern, SearchesFromAnOffsetOrInAPart) {
  const std::string text = "ab ab";
  const Pattern word("\\bb|^ab");
  EXPECT_EQ(word.Find(text)->Start(), 0);
  // At offset 1 the "b" follows an "a", so there is no word boundary, and "^" holds at 0 alone.
  // The part that is cut off at 1 begins with "b", so there it matches at 0.
  EXPECT_FALSE(word.Find(text, 1)) << "the text before the offset counts";
  EXPECT_EQ(word.Find(std::string_view(text).substr(1))->Start(), 0);
  // An offset beyond the end, 6 in a text of 5, finds nothing and is no error.
  EXPECT_FALSE(word.Find(text, 6));
}

TEST(Pattern, EmptyOnes) {
  EXPECT_FALSE(Pattern().Find("a"));
  EXPECT_EQ(Pattern().Replace("a", "b"), "a");
  // The empty expression matches at 0, 1 and 2, the end included, hence three dashes.
  EXPECT_EQ(Pattern("").Replace("ab", "-"), "-a-b-");
  EXPECT_TRUE(Pattern("a*").MatchWhole({}));
  EXPECT_EQ(Pattern("a|(b)").Find("a")->Text(1), "");
  EXPECT_EQ(Pattern("a").Find("a")->Text(7), "");
}

TEST(Pattern, SurvivesLongTextsAndCostlyExpressions) {
  const std::string a(1'000'000, 'a');
  EXPECT_TRUE(Pattern("[^b]*").MatchWhole(a));
  EXPECT_FALSE(Pattern("(?:a|b)*c").Find(a));
  // The "c" at the end would match by itself, but every start before it first runs through the
  // rest of the "a"s up to the dash and back. That is about half a million million steps, so the
  // limit comes first.
  EXPECT_THROW(Pattern("(?:a|b)*c").Find(a + "-c"), PatternError);
  // Forty "a"s can be split among the repeated groups in 2^39 ways, and the "b" makes each of them
  // fail.
  EXPECT_THROW(Pattern("(a+)+$").Find(a.substr(0, 40) + "b"), PatternError);
  EXPECT_THROW(Pattern("\\s+$").Find(std::string(99'000, ' ') + "b"), PatternError);
}

TEST(Pattern, EscapedTextMatchesItself) {
  EXPECT_EQ(regex_escape("a. b-1"), R"(a\.\ b\-1)");
  std::string every_byte;
  // The counter is an int, since a char could never reach 256. The text begins with a zero byte,
  // so it also shows that lengths count and not terminators.
  for (int c = 0; c < 256; ++c) every_byte += static_cast<char>(c);
  EXPECT_TRUE(Pattern(regex_escape(every_byte)).MatchWhole(every_byte));
}

}  // namespace
}  // namespace talvo::nn
