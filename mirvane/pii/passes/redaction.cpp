// See redaction.h.
#include "pii/passes/redaction.h"

#include <algorithm>
#include <utility>

#include "pii/passes/tags.h"

namespace talvo::nn {
namespace {

// Turns entities into text in two steps: the chosen ones are first joined into spans that don't
// overlap, each with the string that takes its place, and then one pass over the text puts those
// strings in. KeptDates uses the same steps but adds numbered placeholders for dates that stay.
// The number is the date's index in the stored list, so Restore must be called on the object that
// hid them, before it hides those of another text.
struct Replacement {
  Span span;
  std::string by;
};

// The tags of the chosen entities, joined where they overlap.
std::vector<Replacement> JoinedTags(std::string_view text, Entities entities,
                                    bool (*chosen)(const PIIEntity&)) {
  // The sort lets one look at the last tag suffice, and decides which entity names a joined one.
  SortByStartThenLength(entities);
  std::vector<Replacement> tags;
  for (const PIIEntity& entity : entities) {
    if (!chosen(entity)) continue;
    const Span span = SpanOf(entity, text);
    // Strictly less, so spans 0-5 and 3-8 become 0-8 under the first tag, while 8-10 starts a new
    // one.
    if (!tags.empty() && span.start < tags.back().span.end) {
      // An entity may lie inside the one before: after 0-9, a span 2-4 must not shorten it.
      tags.back().span.end = std::max(tags.back().span.end, span.end);
    } else {
      tags.push_back({span, Bracketed(UpperTag(entity))});
    }
  }
  return tags;
}

// The spans must not overlap.
std::string Replaced(std::string_view text, std::vector<Replacement> replacements) {
  // Dates arrive behind the tags, so order has to be restored here. The end counts too: an empty
  // span must come before a longer one with the same start, or the copying would have to go
  // backwards.
  std::ranges::stable_sort(replacements, {},
                           [](const auto& it) { return std::pair(it.span.start, it.span.end); });
  std::string replaced;
  std::size_t copied = 0;
  for (const auto& [span, by] : replacements) {
    replaced.append(Span{copied, span.start}.In(text)).append(by);
    copied = span.end;
  }
  return replaced.append(text.substr(copied));
}

bool IsRedacted(const PIIEntity& entity) {
  return entity.redact_;
}

bool IsKeptDate(const PIIEntity& entity) {
  return !entity.redact_ && (UpperTag(entity) == "DATE" || UpperTag(entity) == "DOB");
}

// The closing byte keeps number 1 from being found at the beginning of number 10.
std::string DatePlaceholder(std::size_t number) {
  return "\x01KEPT" + std::to_string(number) + "\x01";
}

}  // namespace

std::string redact(std::string_view text, const Entities& entities) {
  return Replaced(text, JoinedTags(text, entities, IsRedacted));
}

std::string KeptDates::RedactAndHide(std::string_view text, const Entities& entities) {
  dates_.clear();
  std::vector<Replacement> replacements = JoinedTags(text, entities, IsRedacted);
  for (const Replacement& date : JoinedTags(text, entities, IsKeptDate)) {
    const auto overlaps = [&date](const Replacement& other) { return other.span.Overlaps(date.span); };
    // A date that overlaps a redaction gets no placeholder, since Replaced needs separate spans.
    // The redaction wins.
    if (std::ranges::any_of(replacements, overlaps)) continue;
    // The number is taken before the date is stored, so the first one gets 0, its index.
    replacements.push_back({date.span, DatePlaceholder(dates_.size())});
    dates_.emplace_back(date.span.In(text));
  }
  return Replaced(text, std::move(replacements));
}

std::string KeptDates::Restore(std::string text) const {
  for (std::size_t i = 0; i < dates_.size(); ++i) {
    const std::string placeholder = DatePlaceholder(i);
    // Goes on behind the date just put in. A placeholder that a pass has removed is simply not
    // found, and one that occurs twice is restored twice.
    for (std::size_t at = 0; (at = text.find(placeholder, at)) != std::string::npos; at += dates_[i].size())
      text.replace(at, placeholder.size(), dates_[i]);
  }
  return text;
}

}  // namespace talvo::nn
