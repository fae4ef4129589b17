// See look_behind.h.
#include "pii/rules/look_behind.h"

#include <algorithm>

#include "text/ascii.h"

namespace talvo::nn {
namespace {

using LBType = StrippedPattern::LBType;

// Cuts look-behinds out of expressions and makes up for them by checking the text before each
// match. strip_lookbehinds passes every one it cuts to this function, which notes a check type or
// a word. Type and words then travel with the pattern to check_lb_at, which regex_replace_filtered
// and the RegexRule form of Scan ask about the start of a match. Both go through the plain Scan,
// which turns offsets in the rest into places in the whole text, as the check needs the characters
// before them.
void NoteLookBehind(std::string_view group, StrippedPattern& stripped) {
  // Matches the letters of an expression, not a word boundary: in "(?<=\bon\s)" it finds "\bon\s"
  // and captures "on".
  static const Pattern& word = Pattern::Lasting(R"(\\b(\w+)\\s)");
  const auto holds = [group](std::string_view part) { return group.find(part) != std::string_view::npos; };
  if (!holds("(?<!")) {
    if (const auto match = word.Find(group)) stripped.lb_words.emplace_back(match->Text(1));
  } else if (holds("\\[")) {
    stripped.lb_type = LBType::NotAfterBracket;
  } else if (holds("\\w") || holds("'")) {
    stripped.lb_type = LBType::NotAfterWordChar;
  }
}

bool EndsInLetterOrDigit(std::string_view text) {
  return !text.empty() && (is_letter(text.back()) || is_digit(text.back()));
}

bool EndsInWordAndBlank(std::string_view text, std::string_view word) {
  // Comes first because back() must not be called on an empty view. Exactly one blank is taken
  // off, so "on" followed by two blanks fails. "upon " fails for the word "on" because a letter is
  // left before it.
  if (text.empty() || !is_space(text.back())) return false;
  text.remove_suffix(1);
  return text.ends_with(word) && !EndsInLetterOrDigit(text.substr(0, text.size() - word.size()));
}

}  // namespace

StrippedPattern strip_lookbehinds(std::string pattern) {
  // Ends at the first closing parenthesis, so a look-behind must not hold a group of its own.
  static const Pattern& look_behind = Pattern::Lasting(R"(\(\?<[!=][^)]*\))");
  // Cleans up what the cutting leaves: "(?:(?<=\bon\s)|(?<=\bat\s))" shrinks to "(?:|)", which
  // goes as well.
  static const Pattern& emptied_group = Pattern::Lasting(R"(\(\?:\|*\))");
  StrippedPattern stripped;
  while (const auto match = look_behind.Find(pattern)) {
    // Has to come before the erase, which changes the text that the match was found in.
    NoteLookBehind(match->Text(), stripped);
    pattern.erase(match->Start(), match->End() - match->Start());
  }
  if (!stripped.lb_words.empty()) stripped.lb_type = LBType::AfterWord;
  stripped.pattern = emptied_group.Replace(pattern, "");
  return stripped;
}

bool check_lb_at(std::string_view text, std::size_t position, LBType type,
                 const std::vector<std::string>& words) {
  // At position 0 this is empty: the two "not after" checks pass, and AfterWord fails.
  const std::string_view before = text.substr(0, position);
  switch (type) {
    case LBType::NotAfterBracket:
      return !before.ends_with('[');
    case LBType::NotAfterWordChar:
      return !EndsInLetterOrDigit(before) && !before.ends_with('_');
    case LBType::AfterWord:
      return std::ranges::any_of(words, [&](const auto& word) { return EndsInWordAndBlank(before, word); });
    case LBType::None:
      break;
  }
  return true;
}

std::string regex_replace_filtered(std::string_view text, const Pattern& pattern, std::string_view format,
                                   LBType type, const std::vector<std::string>& words) {
  // Without a check the pattern runs over the whole text at once, so "^" fits at its start alone
  // and not at each rest, as it does with Scan.
  if (type == LBType::None) return pattern.Replace(text, format);
  std::string replaced;
  std::size_t copied = 0;
  Scan(text, pattern, [&](Span span, const Pattern::Match& match) {
    if (check_lb_at(text, span.start, type, words)) {
      replaced += Span{copied, span.start}.In(text);
      replaced += match.Format(format);
      copied = span.end;
    }
    // A refused match is skipped whole too, and its text is copied later because `copied` hasn't
    // moved. For "[34" and "\d+", going on at the next byte would replace the "4" by itself.
    return Resume::kPastMatch;
  });
  return replaced += text.substr(copied);
}

std::string ApplyRules(const std::vector<RegexRule>& rules, std::string text) {
  for (const RegexRule& rule : rules)
    text = regex_replace_filtered(text, rule.pattern, rule.replacement, rule.lb_type, rule.lb_words);
  return text;
}

bool AnyFound(const std::vector<Pattern>& patterns, std::string_view text) {
  return std::ranges::any_of(patterns,
                             [text](const Pattern& pattern) { return pattern.Find(text).has_value(); });
}

void Scan(std::string_view text, const Pattern& pattern,
          const std::function<Resume(Span, const Pattern::Match&)>& visit) {
  for (std::size_t from = 0; from < text.size();) {
    const std::optional<Pattern::Match> match = pattern.Find(text.substr(from));
    if (!match) return;
    const Span span{from + match->Start(), from + match->End()};
    const Resume resume = visit(span, *match);
    if (resume == Resume::kNowhere) return;
    // An empty match ends where it starts, so the scan moves on by at least one byte; otherwise it
    // would find the same place forever.
    from = resume == Resume::kPastMatch ? std::max(span.end, span.start + 1) : span.start + 1;
  }
}

void Scan(std::string_view text, const RegexRule& rule,
          const std::function<Resume(Span, const Pattern::Match&)>& visit) {
  Scan(text, rule.pattern, [&](Span span, const Pattern::Match& match) {
    // Going on one byte later can still find the tail of a refused match: with "\d+" barred after
    // a bracket, "[345" shows the visitor "45".
    return rule.MayBeginAt(text, span.start) ? visit(span, match) : Resume::kAtNextByte;
  });
}

}  // namespace talvo::nn
