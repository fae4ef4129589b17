// See spelling.h.
#include "pii/passes/spelling.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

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

// A spelling may seem to begin with the last letter of the word before it: the "s" of "it is J as in Juliet".
// That word stays whole.
Span WithoutEndOfWord(std::string_view text, const Pattern::Match& match) {
  Span spelling{match.Start(), match.End()};
  const std::size_t word_end =
      BytesBefore(text, spelling.start, 1) == "'" ? spelling.start - 1 : spelling.start;
  const bool in_word = !check_lb_at(text, word_end, StrippedPattern::LBType::NotAfterWordChar, {});
  if (in_word && is_letter(match.Text()[0]) && !is_letter(match.Text()[1]))
    spelling.start = text.find_first_not_of(" \t\n\v\f\r,.", spelling.start + 1);
  return spelling;
}

// ---- Spellings with tags in them -------------------------------------------------------------------------

// A run of tags and letters is a spelling only when a letter on its own is spelled by a tag in it. The "s" of
// "it's for [NAME]" is no such letter.
bool SpellsALetterByATag(const SpelledPii& rules, std::string_view text, const Pattern::Match& run) {
  return std::ranges::any_of(rules.p0_guard.FindAll(run.Text()), [&](const Pattern::Match& letter) {
    const std::size_t start = run.Start() + letter.Start();
    return check_lb_at(text, start, StrippedPattern::LBType::NotAfterWordChar, {}) &&
           BytesBefore(text, start, 1) != "'";
  });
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
    // Names and places that follow one another are a run too, and must not hide a spelling after them.
    const std::vector<Pattern::Match> runs = rules.p0_tagged_phonetic.FindAll(text);
    const auto run = std::ranges::find_if(
        runs, [&](const Pattern::Match& match) { return SpellsALetterByATag(rules, text, match); });
    if (run == runs.end()) break;
    const std::string tag = TagOfSpelling(rules, run->Text());
    const Span spelling = WithoutEndOfWord(text, *run);
    text.replace(spelling.start, spelling.end - spelling.start, tag);
  }
  return text;
}

// ---- Spellings in letters and words ----------------------------------------------------------------------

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
  Scan(text, rule.pattern, [&](Span span, const Pattern::Match& match) {
    if (!rule.MayBeginAt(text, span.start) || !is_spelling(match)) return Resume::kAtNextByte;
    found = span;
    return Resume::kNowhere;
  });
  return found;
}

std::optional<Span> FindSpelling(const SpelledPii& rules, std::string_view text) {
  if (const auto match = rules.p1_phonetic_sequence.Find(text)) return WithoutEndOfWord(text, *match);
  std::optional<Span> found;
  if (rules.p2_comma_letters) found = FindFirst(*rules.p2_comma_letters, text, HasLettersWithCommas);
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
