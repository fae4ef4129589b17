// See classification.h.
#include "pii/passes/classification.h"

#include <algorithm>
#include <optional>

#include "pii/passes/tags.h"
#include "text/ascii.h"

namespace talvo::nn {
namespace {

constexpr std::int32_t kWordWindowBytes = 200;  // words that lie farther away are no context
constexpr std::int32_t kNearBytes = 25;         // how far a date's year or an amount's tag may lie

// Marks an entity made by YearAfter. Classify recognises it by this reason and keeps its flag
// instead of judging it by the words around it.
constexpr std::string_view kYearInjection = "year_injection";

struct Verdict {
  bool sensitive;
  std::string reason;
};

// All patterns that look at it ignore letter case.
struct Surroundings {
  std::string before;
  std::string after;
};

// With word_windows off, `words_before` plays no part and the two chars_ settings give the sizes.
// With it on, a negative count stands for the general one.
Surroundings get_context(const ContextAware& context, std::string_view text, Span span,
                         std::int32_t words_before) {
  if (!context.word_windows) {
    return {std::string(BytesBefore(text, span.start, context.chars_before)),
            std::string(BytesAfter(text, span.end, context.chars_after))};
  }
  if (words_before < 0) words_before = context.general_words_before;
  const std::int32_t words_after =
      context.words_after < 0 ? context.general_words_after : context.words_after;
  // The cut to 200 bytes comes before the counting of words, so no count reaches farther: of
  // "born", 200 blanks and a date, the window holds only the blanks.
  const std::string_view before = BytesBefore(text, span.start, kWordWindowBytes);
  return {last_n_words_before(before, before.size(), words_before),
          JoinedWords(FirstWords(BytesAfter(text, span.end, kWordWindowBytes), words_after))};
}

// Words such as "born". A network may have taken one for a part of the date: "born July 4".
bool IsSensitive(const ContextClassifier& classifier, const Surroundings& around, std::string_view entity) {
  return AnyFound(classifier.sensitive_before_patterns, around.before) ||
         AnyFound(classifier.sensitive_before_patterns, entity);
}

// Words such as "due" or "delivery" say that it is about the business, not about the person.
std::optional<Verdict> OperationalVerdict(const ContextClassifier& classifier, const Surroundings& around) {
  // Unlike IsSensitive, this never looks at the entity itself. An empty result means that neither
  // side has decided, and the caller falls back on its default.
  if (AnyFound(classifier.operational_before_patterns, around.before))
    return Verdict{false, "operational_before"};
  if (AnyFound(classifier.operational_after_patterns, around.after))
    return Verdict{false, "operational_after"};
  return std::nullopt;
}

// The first check that applies decides, so their order is part of the rule. "born 5th" is
// sensitive although "5th" alone is a bare ordinal, and in "Born and due today" the first word
// wins over the second. A day name is dismissed before any word around it is read.
Verdict classify_date(const ContextAware& context, std::string_view text, const PIIEntity& entity) {
  const DateClassifier& dates = context.date_classifier;
  const Span span = SpanOf(entity, text);
  const std::string date = TrimmedText(entity, text);
  // An unset pattern or an empty date matches nothing. The whole trimmed text has to match, so a
  // date that merely contains a day name goes on to the other checks.
  const auto is = [&date](const std::optional<Pattern>& pattern) {
    return pattern && !date.empty() && pattern->MatchWhole(date);
  };
  // These brackets belong to tags that stand in the text itself, as in "[X]today". Entities that
  // touch this one have been dealt with by Classify.
  if (BytesBefore(text, span.start, 1) == "]" || BytesAfter(text, span.end, 1) == "[")
    return {false, "fragmented"};
  if (is(context.day_name_pattern)) return {false, "day_name_not_pii"};
  const Surroundings around = get_context(context, text, span, context.words_before_date);
  if (IsSensitive(dates, around, date)) return {true, "sensitive"};
  if (is(context.bare_ordinal_pattern)) return {false, "bare_ordinal_no_sensitive_ctx"};
  if (const std::optional<Verdict> verdict = OperationalVerdict(dates, around)) return *verdict;
  // Reached only when no pattern has decided, so "due" before a DOB still keeps it from being
  // redacted.
  if (UpperTag(entity) == "DOB" && dates.dob_default_sensitive) return {true, dates.dob_default_reason};
  return {dates.default_sensitive, dates.default_reason};
}

Verdict ClassifyAmount(const ContextAware& context, std::string_view text, const PIIEntity& entity) {
  const AmountClassifier& amounts = context.amount_classifier;
  const auto has_currency_tag = [&amounts](std::string_view near) {
    const std::vector<std::string> names = TagNames(near);
    return !names.empty() && amounts.currency_compatible_tags.contains(names[0]);
  };
  const Span span = SpanOf(entity, text);
  const std::string_view before = BytesBefore(text, span.start, kNearBytes);
  const std::string_view after = BytesAfter(text, span.end, kNearBytes);
  // A tag that touches the amount is allowed only if it goes with a currency: the 5 in "[X]5" is a
  // fragment, the one in "[CURRENCY]5" is judged further.
  if ((before.ends_with(']') && !has_currency_tag(before)) ||
      (after.starts_with('[') && !has_currency_tag(after)))
    return {false, "fragmented"};
  const Surroundings around = get_context(context, text, span, context.words_before_amount);
  if (IsSensitive(amounts, around, span.In(text))) return {true, "sensitive"};
  return OperationalVerdict(amounts, around)
      .value_or(Verdict{amounts.default_sensitive, amounts.default_reason});
}

// The tags of the neighbours in the list that begin where entity i ends, or end where it begins.
std::vector<std::string> TouchingTags(const Entities& entities, std::size_t i) {
  std::vector<std::string> tags;
  // Only the direct neighbours in the list are compared, so this relies on the list being in the
  // order of the text. The offsets must be equal; a single blank between two entities is enough to
  // part them.
  if (i > 0 && entities[i - 1].end_ == entities[i].start_) tags.push_back(UpperTag(entities[i - 1]));
  if (i + 1 < entities.size() && entities[i + 1].start_ == entities[i].end_)
    tags.push_back(UpperTag(entities[i + 1]));
  return tags;
}

// A date or an amount that is glued to something else is more likely a fragment of that.
Verdict Classify(const ContextAware& context, std::string_view text, const Entities& entities,
                 std::size_t i) {
  const PIIEntity& entity = entities[i];
  const std::vector<std::string> touching = TouchingTags(entities, i);
  const auto is_date = [&](const std::string& tag) {
    return context.date_classifier.applies_to_tags.contains(tag);
  };
  const auto is_currency = [&](const std::string& tag) {
    return context.amount_classifier.currency_compatible_tags.contains(tag);
  };
  if (is_date(UpperTag(entity))) {
    // The entity already carries its verdict; going on would replace it by one drawn from the
    // words before the year.
    if (entity.reason_ == kYearInjection) return {entity.redact_, entity.reason_};
    // One neighbour that is no date is enough here, and the verdict is to redact, whereas
    // "fragmented" from classify_date means to leave the text. Without neighbours all_of is true
    // and the date goes on.
    if (!std::ranges::all_of(touching, is_date)) return {true, "fragmented"};
    // A year is no more harmless than the date that it ends.
    if (i > 0 && entities[i - 1].redact_ && is_date(UpperTag(entities[i - 1])) &&
        DirectlyFollows(entity, entities[i - 1], text))
      return {true, entities[i - 1].reason_};
    return classify_date(context, text, entity);
  }
  if (context.amount_classifier.applies_to_tags.contains(UpperTag(entity))) {
    // For amounts one fitting neighbour is enough to go on: a 5 between a name and a currency sign
    // is still judged by its words, a 5 that touches only the name is redacted.
    if (!touching.empty() && std::ranges::none_of(touching, is_currency)) return {true, "fragmented"};
    return ClassifyAmount(context, text, entity);
  }
  // The empty reason replaces an earlier one, since classify_entities stores both fields of the
  // verdict.
  return {true, ""};
}

// The year that belongs to a date but was left out of it.
std::optional<PIIEntity> YearAfter(const PIIEntity& date, std::string_view text) {
  static const Pattern& year = Pattern::Lasting(R"(\b(?:19|20)\d{2}\b)");
  const Span span = SpanOf(date, text);
  // A date that holds a year needs no other: "June 1989 or 1990" gets no entity for 1990.
  if (year.Find(span.In(text))) return std::nullopt;
  const std::optional<Pattern::Match> match = year.Find(BytesAfter(text, span.end, kNearBytes));
  if (!match) return std::nullopt;
  // The match counts from the end of the date. In "June of 1990" the date ends at 4 and the year
  // is found at 4 after that, so the entity spans 8 to 12.
  return PIIEntity{.tag_ = "DATE",
                   .start_ = static_cast<std::int32_t>(span.end + match->Start()),
                   .end_ = static_cast<std::int32_t>(span.end + match->End()),
                   .reason_ = std::string(kYearInjection)};
}

void InjectYears(const StringSet& date_tags, std::string_view text, Entities& entities) {
  // Gathered apart, because inserting into `entities` while the loop runs over it would invalidate
  // the loop's iterators.
  Entities years;
  for (const PIIEntity& date : entities) {
    if (!date_tags.contains(UpperTag(date))) continue;
    const std::optional<PIIEntity> year = YearAfter(date, text);
    if (!year) continue;
    // A year that lies in an entity already is left to that entity's own verdict.
    const auto covers = [at = year->start_](const PIIEntity& other) {
      return other.start_ <= at && at < other.end_;
    };
    if (std::ranges::none_of(entities, covers)) years.push_back(*year);
  }
  if (years.empty()) return;
  entities.insert(entities.end(), years.begin(), years.end());
  // Classify compares neighbours in the list, so the new years have to stand where they occur in
  // the text.
  SortByStart(entities);
}

}  // namespace

void classify_entities(const PIIRules& rules, std::string_view text, Entities& entities) {
  InjectYears(rules.context_aware.date_classifier.applies_to_tags, text, entities);
  // Runs from front to back because Classify reads the verdict just stored for the entity before:
  // a redacted date hands its reason on to the date that follows it after nothing but white space.
  for (std::size_t i = 0; i < entities.size(); ++i) {
    const Verdict verdict = Classify(rules.context_aware, text, entities, i);
    entities[i].redact_ = verdict.sensitive;
    entities[i].reason_ = verdict.reason;
  }
}

}  // namespace talvo::nn
