// See spelling.h.
#include "pii/passes/spelling.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "pii/passes/tags.h"
#include "text/ascii.h"

namespace talvo::nn {
namespace {

// After each replacement all searches begin anew, so their number is limited.
constexpr int kMaxReplacements = 21;
constexpr std::string_view kSpelled = "SPELLED_PII";

bool BeginAlike(std::string_view a, std::string_view b) {
  return to_lower(std::string(a.substr(0, 1))) == to_lower(std::string(b.substr(0, 1)));
}

// Where in a part of the text there are single letters. The last letter of "it is" or of "it's" is none, nor
// is that of "I like [CITY]". Letters that aren't ASCII belong to words too.
std::vector<std::size_t> FindLetters(std::string_view text, Span part) {
  static const Pattern& letter = Pattern::Lasting(R"(\b(?!I\s+like\s)[A-Z]\b)", Pattern::Case::kIgnore);
  std::vector<std::size_t> letters;
  for (const Pattern::Match& match : letter.FindAll(part.In(text))) {
    const std::size_t start = part.start + match.Start();
    const std::size_t word_end = BytesBefore(text, start, 1) == "'" ? start - 1 : start;
    if (check_lb_at(text, word_end, StrippedPattern::LBType::NotAfterWordChar, {}) &&
        BytesBefore(text, word_end, 1) <= "\x7f")
      letters.push_back(match.Start());
  }
  return letters;
}

// ---- Spellings with tags in them -------------------------------------------------------------------------

// A letter that is spelled by a tag, or several of them.
const Pattern& LettersByTags() {
  constexpr const char* letter = R"(\b[A-Z][.,]?\s+(?:as\s+in|as|for|like)\s+\[[A-Z_0-9]+\])";
  static const Pattern& letters =
      Pattern::Lasting(fmt::format(R"({0}(?:[,.\s]+{0})*)", letter), Pattern::Case::kIgnore);
  return letters;
}

// A run of tags and letters is a spelling only when one of its letters is spelled by a tag. Unless "as in"
// says so there must be a second letter: people also speak of "plan B for [NAME]".
bool IsSpelling(const SpelledPii& rules, std::string_view run, const std::vector<std::size_t>& letters) {
  static const Pattern& as_in = Pattern::Lasting(R"(\sas\s+in\s)", Pattern::Case::kIgnore);
  return std::ranges::any_of(letters, [&](std::size_t letter) {
    const std::optional<Pattern::Match> spelled = rules.p0_guard.Find(run.substr(letter));
    return spelled && spelled->Start() == 0 && (letters.size() > 1 || as_in.Find(spelled->Text()));
  });
}

std::optional<Span> FindTaggedSpelling(const SpelledPii& rules, std::string_view text,
                                       const Pattern& pattern) {
  std::optional<Span> found;
  Scan(text, pattern, [&](Span run, const auto&) {
    const std::vector<std::size_t> letters = FindLetters(text, run);
    const bool begins_in_word = is_letter(text[run.start]) && (letters.empty() || letters[0] > 0);
    if (begins_in_word) return Resume::kAtNextByte;
    // Names and places that follow one another are a run too, and must not hide a spelling after them.
    if (!IsSpelling(rules, run.In(text), letters)) return Resume::kPastMatch;
    found = run;
    return Resume::kNowhere;
  });
  return found;
}

// Example words are mostly names of people; those say nothing about what is spelled.
std::string TagOfSpelling(const SpelledPii& rules, std::string_view spelling) {
  std::vector<std::string> names = TagNames(spelling);
  std::erase_if(names, [&rules](const std::string& name) { return rules.person_tags.contains(name); });
  if (names.empty()) return Bracketed(kSpelled);
  const auto frequency = [&names](const std::string& name) { return std::ranges::count(names, name); };
  return Bracketed(*std::ranges::max_element(names, {}, frequency));
}

std::string apply_tagged_phonetic(const SpelledPii& rules, std::string text) {
  for (int i = 0; i < kMaxReplacements; ++i) {
    std::optional<Span> spelling = FindTaggedSpelling(rules, text, rules.p0_tagged_phonetic);
    if (!spelling) spelling = FindTaggedSpelling(rules, text, LettersByTags());
    if (!spelling) break;
    text.replace(spelling->start, spelling->end - spelling->start, TagOfSpelling(rules, spelling->In(text)));
  }
  return text;
}

// ---- Spellings in letters and words ----------------------------------------------------------------------

// Finds "Smith, S as in sugar, M as in money, I as in ice", with the name that is spelled. Anything else
// that the pattern takes for the beginning stays: the last letter of a word, or one such as "was".
std::optional<Span> FindPhoneticSequence(const Pattern& pattern, std::string_view text) {
  for (const Pattern::Match& match : pattern.FindAll(text)) {
    const std::vector<std::size_t> letters = FindLetters(text, {match.Start(), match.End()});
    if (letters.empty()) continue;
    const std::string_view run = match.Text();
    const bool begins_with_name =
        is_letter(run[1]) && (run[0] <= 'Z' || BeginAlike(run, run.substr(letters[0])));
    return Span{match.Start() + (begins_with_name ? 0 : letters[0]), match.End()};
  }
  return std::nullopt;
}

bool HasLettersWithCommas(const Pattern::Match& match) {
  static const Pattern& letters = Pattern::Lasting(R"(\s*[A-Za-z](?:\s*,\s*[A-Za-z]){2,}\s*(?:,\s*)?)");
  return letters.MatchWhole(match.Text(1)).has_value();
}

bool HasLettersWithBlanks(const Pattern::Match& match) {
  const std::string_view letters = match.Text(1);
  const auto is_one_letter = [letters](Span word) {
    return word.end - word.start == 1 && is_letter(letters[word.start]);
  };
  return std::ranges::count_if(tokenize_words(letters), is_one_letter) >= 3;
}

bool HasLetterAndItsWord(const Pattern::Match& match) {
  return BeginAlike(match.Text(1), match.Text(2));
}

std::optional<Span> FindFirst(const RegexRule& rule, std::string_view text,
                              bool (*is_spelling)(const Pattern::Match&)) {
  std::optional<Span> found;
  Scan(text, rule, [&](Span span, const Pattern::Match& match) {
    if (!is_spelling(match)) return Resume::kAtNextByte;
    found = span;
    return Resume::kNowhere;
  });
  return found;
}

std::optional<Span> FindSpelling(const SpelledPii& rules, std::string_view text) {
  std::optional<Span> found = FindPhoneticSequence(rules.p1_phonetic_sequence, text);
  if (!found && rules.p2_comma_letters)
    found = FindFirst(*rules.p2_comma_letters, text, HasLettersWithCommas);
  if (!found && rules.p3_spaced_letters)
    found = FindFirst(*rules.p3_spaced_letters, text, HasLettersWithBlanks);
  return found ? found : FindFirst(rules.p4_single_phonetic, text, HasLetterAndItsWord);
}

std::string apply_spelled_inner(const SpelledPii& rules, std::string text) {
  for (int i = 0; i < kMaxReplacements; ++i) {
    const std::optional<Span> spelling = FindSpelling(rules, text);
    if (!spelling) break;
    text.replace(spelling->start, spelling->end - spelling->start, Bracketed(kSpelled));
  }
  return text;
}

}  // namespace

void expand_phonetic_spans(const PIIRules& rules, std::string_view text, Entities& entities) {
  for (PIIEntity& entity : entities) {
    if (entity.text_.empty()) continue;
    const auto spelling = rules.phonetic_span_expansion.Find(text.substr(0, SpanOf(entity, text).start));
    if (!spelling || !BeginAlike(spelling->Text(1), entity.text_)) continue;
    entity.start_ = static_cast<std::int32_t>(spelling->Start());
    entity.text_ = SpanOf(entity, text).In(text);
  }
}

std::string apply_spelled_pii(const PIIRules& rules, std::string text) {
  text = apply_tagged_phonetic(rules.spelled_pii, std::move(text));
  // The letters of a tag's name must not be taken for a spelling.
  std::vector<std::string> tags;
  text = TagPattern().ReplaceEach(text, [&tags](const Pattern::Match& tag) {
    tags.emplace_back(tag.Text());
    return make_placeholder(tags.size() - 1);
  });
  text = apply_spelled_inner(rules.spelled_pii, std::move(text));
  for (std::size_t i = 0; i < tags.size(); ++i) ReplaceFirst(text, make_placeholder(i), tags[i]);
  return text;
}

}  // namespace talvo::nn
