// See entity.h.
#include "pii/passes/entity.h"

#include <algorithm>
#include <utility>

#include "text/ascii.h"

namespace talvo::nn {

PIIEntity RuleEntity(std::string tag, Span span, std::string_view text) {
  return {std::move(tag), static_cast<std::int32_t>(span.start), static_cast<std::int32_t>(span.end),
          std::string(text), "postprocess"};
}

std::string UpperTag(const PIIEntity& entity) {
  return to_upper(entity.tag_);
}

Span SpanOf(const PIIEntity& entity, std::string_view text) {
  // Offsets outside the text are pulled in, and an end before the start gives an empty span: in a
  // text of 5 bytes, -3 to 99 becomes 0 to 5, and 4 to 2 becomes 4 to 4.
  const std::size_t start = std::min<std::size_t>(std::max(entity.start_, 0), text.size());
  return {start, std::clamp<std::size_t>(std::max(entity.end_, 0), start, text.size())};
}

std::string TrimmedText(const PIIEntity& entity, std::string_view text) {
  return trim(SpanOf(entity, text).In(text));
}

bool DirectlyFollows(const PIIEntity& entity, const PIIEntity& before, std::string_view text) {
  const Span between{SpanOf(before, text).end, SpanOf(entity, text).start};
  // Entities that touch count as following, those that overlap don't. The order is checked first,
  // as a reversed span can't be read.
  return between.start <= between.end && std::ranges::all_of(between.In(text), is_space);
}

std::string WordsBefore(const PIIEntity& entity, std::string_view text, const WordWindow& window) {
  const Span span = SpanOf(entity, text);
  // Counted from its end, the entity's own words take up part of the window.
  return last_n_words_before(text, window.from_entity_end ? span.end : span.start, window.words_before);
}

void SortByStart(Entities& entities) {
  std::ranges::stable_sort(entities, {}, &PIIEntity::start_);
}

void SortByStartThenLength(Entities& entities) {
  std::ranges::stable_sort(entities, [](const PIIEntity& a, const PIIEntity& b) {
    // Of two with the same start the longer comes first: 0 to 5 before 0 to 3.
    return a.start_ != b.start_ ? a.start_ < b.start_ : a.end_ > b.end_;
  });
}

}  // namespace talvo::nn
