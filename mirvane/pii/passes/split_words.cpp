// See split_words.h.
#include "pii/passes/split_words.h"

#include <algorithm>

#include "pii/passes/tags.h"
#include "pii/passes/type_cleanup.h"
#include "text/ascii.h"

namespace talvo::nn {
namespace {

// Removes what is left of a word when only part of it became a tag. The constructor looks at the
// input and notes, for chosen entities, the pieces of the word on either side. HideRests then goes
// through the tags of the redacted text and drops a neighbouring piece if it agrees with a noted
// one. Pieces are compared by their text, because the offsets of the input no longer hold once
// tags are in.
constexpr std::string_view kEnds = " \t\n\v\f\r[]";  // of words, tags and turns

// From the end of the word before the place to the place.
Span WordBefore(std::string_view text, std::size_t place) {
  // If no end is found, npos + 1 wraps to 0, the start of the text.
  return {text.substr(0, place).find_last_of(kEnds) + 1, place};
}

Span WordAfter(std::string_view text, std::size_t place) {
  return {place, std::min(text.find_first_of(kEnds, place), text.size())};
}

// Bytes beyond ASCII belong to letters.
bool BelongsToWord(char c) {
  // The cast matters where char is signed: such bytes would be negative there and never reach
  // 0x80.
  return is_letter(c) || is_digit(c) || static_cast<unsigned char>(c) >= 0x80;
}

bool HasLetters(std::string_view text) {
  return std::ranges::any_of(text, [](char c) { return BelongsToWord(c) && !is_digit(c); });
}

// Quotes, periods and the like at the ends of a word stay.
std::size_t MarksBefore(std::string_view part) {
  return std::ranges::find_if(part, BelongsToWord) - part.begin();
}

std::size_t MarksAfter(std::string_view part) {
  return std::find_if(part.rbegin(), part.rend(), BelongsToWord) - part.rbegin();
}

}  // namespace

SplitWords::SplitWords(const PIIRules& rules, std::string_view text, const Entities& entities) {
  for (const PIIEntity& entity : entities) {
    const Span span = SpanOf(entity, text);
    const Span word{WordBefore(text, span.start).start, WordAfter(text, span.end).end};
    const bool is_address = word.In(text).find('@') != std::string_view::npos;
    if (is_address || IsNamedNumber(rules, text, entity))
      rests_.push_back({Span{word.start, span.start}.In(text), Span{span.end, word.end}.In(text)});
  }
}

std::string SplitWords::HideRests(std::string_view redacted) const {
  if (rests_.empty()) return std::string(redacted);
  std::string hidden;
  std::size_t copied = 0;
  for (const Pattern::Match& tag : TagPattern().FindAll(redacted)) {
    Span before = WordBefore(redacted, tag.Start());
    // Two tags can share the piece between them. What the first has copied or dropped must not be
    // copied again for the second.
    before.start = std::max(before.start, copied);
    // A piece may be shorter than the noted rest when another tag cuts it off, so its end is
    // compared here, and its beginning after the tag.
    if (IsRest(before.In(redacted), [](const Rest& rest, auto part) { return rest.before.ends_with(part); }))
      before.end = before.start + MarksBefore(before.In(redacted));
    Span after = WordAfter(redacted, tag.End());
    // With both sides dropped, "(tiger.[NUMBER]@gmail.com)." becomes "([NUMBER]).": the outer
    // marks stay.
    if (IsRest(after.In(redacted), [](const Rest& rest, auto part) { return rest.after.starts_with(part); }))
      after.start = after.end - MarksAfter(after.In(redacted));
    hidden.append(Span{copied, before.end}.In(redacted)).append(tag.Text());
    copied = after.start;
  }
  return hidden.append(redacted.substr(copied));
}

template <typename Fits>
bool SplitWords::IsRest(std::string_view part, Fits fits) const {
  // An empty piece would fit every rest; the demand for letters rules it out, along with bare
  // digits and punctuation.
  return HasLetters(part) && std::ranges::any_of(rests_, [&](const Rest& rest) { return fits(rest, part); });
}

}  // namespace talvo::nn
