// Runs the patterns of a rules document. They are written with look-behinds, which Pattern doesn't have.
// Those are cut out of the expression, and one check of the text before each match stands in for them:
//
//   (?<!\[)                                    not after "["
//   (?<!\w)                                    not after a letter, a digit or "_"
//   (?:(?<=\bon\s)|(?<=\bsince\s))             after one of these words and one blank
//
// Look-behinds of other forms are dropped without a check.
#pragma once

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "pii/rules/words.h"
#include "text/pattern.h"

namespace talvo::nn {

struct StrippedPattern {
  enum class LBType { None = 0, NotAfterBracket = 1, NotAfterWordChar = 2, AfterWord = 3 };

  std::string pattern;
  LBType lb_type = LBType::None;
  std::vector<std::string> lb_words;  // for AfterWord
};

// Of several look-behinds those with words count, or else the last that has a check.
StrippedPattern strip_lookbehinds(std::string pattern);

// May a match begin at this place?
bool check_lb_at(std::string_view text, std::size_t position, StrippedPattern::LBType type,
                 const std::vector<std::string>& words);

// Replaces the matches that pass the check, see Pattern::Match::Format.
std::string regex_replace_filtered(std::string_view text, const Pattern& pattern, std::string_view format,
                                   StrippedPattern::LBType type, const std::vector<std::string>& words);

// A pattern with the check that stands in for its look-behinds.
struct RegexRule {
  Pattern pattern;
  std::string replacement;  // a format where the rule rewrites, a tag where it finds
  StrippedPattern::LBType lb_type = StrippedPattern::LBType::None;
  std::vector<std::string> lb_words;

  bool MayBeginAt(std::string_view text, std::size_t position) const {
    return check_lb_at(text, position, lb_type, lb_words);
  }
};

// Lets each rule rewrite what the one before it has left.
std::string ApplyRules(const std::vector<RegexRule>& rules, std::string text);
// Is any of the patterns found in the text?
bool AnyFound(const std::vector<Pattern>& patterns, std::string_view text);

// Where a scan goes on after a match.
enum class Resume { kPastMatch, kAtNextByte, kNowhere };

// Shows `visit` the matches from left to right, each with its place in the text. Every search takes the rest
// of the text as a text of its own: for "^" and "\b" it begins there, and the match's own offsets count from
// there.
void Scan(std::string_view text, const Pattern& pattern,
          const std::function<Resume(Span, const Pattern::Match&)>& visit);
// The same without the matches that may not begin where they do. After one the scan goes on at the next byte.
void Scan(std::string_view text, const RegexRule& rule,
          const std::function<Resume(Span, const Pattern::Match&)>& visit);

}  // namespace talvo::nn
