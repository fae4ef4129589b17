// See finders.h.
#include "pii/passes/finders.h"

#include <algorithm>
#include <utility>

#include "pii/passes/tags.h"

namespace talvo::nn {
namespace {

// How far the words lie that make a number standing alone a harmless one.
constexpr std::int32_t kOperationalBytesBefore = 40;
constexpr std::int32_t kOperationalBytesAfter = 20;

// Dates and amounts may stay in clear, and some tags always do.
bool IsAlwaysRedacted(const PIIRules& rules, const PIIEntity& entity) {
  // The tags in these three sets are compared in upper case, whatever the case in which the
  // network wrote its own.
  const std::string tag = UpperTag(entity);
  return !rules.context_aware.date_classifier.applies_to_tags.contains(tag) &&
         !rules.context_aware.amount_classifier.applies_to_tags.contains(tag) &&
         !rules.never_redact_tags.contains(tag);
}

// Of entities that overlap the first to start stays. It covers the rest of the others too, and takes the
// tag of one that is always redacted where its own isn't: the network's street in "apartment 12 March
// Street" is no date.
Entities WithoutOverlaps(const PIIRules& rules, Entities entities) {
  // The loop needs this order: since what is kept is sorted and free of overlaps, the last kept
  // entity is the one to compare with.
  SortByStartThenLength(entities);
  Entities kept;
  for (PIIEntity& entity : entities) {
    // Ends are exclusive, so entities that merely touch both stay, such as a name at 0 to 4 and a
    // number at 4 to 9.
    if (kept.empty() || entity.start_ >= kept.back().end_) {
      kept.push_back(std::move(entity));
    } else if (entity.end_ > kept.back().end_) {
      kept.back().end_ = entity.end_;
      if (!IsAlwaysRedacted(rules, kept.back()) && IsAlwaysRedacted(rules, entity))
        kept.back().tag_ = entity.tag_;
    }
  }
  return kept;
}

// A pattern that matches no bytes has found nothing.
std::vector<Span> FindDates(const RegexRule& rule, std::string_view text) {
  std::vector<Span> dates;
  Scan(text, rule, [&](Span span, const auto&) {
    // An empty match has no end to go on from, so the search moves by one byte and may still find
    // a date there.
    if (span.start == span.end) return Resume::kAtNextByte;
    dates.push_back(span);
    return Resume::kPastMatch;
  });
  return dates;
}

// Each kind of number is looked for only where those before it found nothing.
class NumberFinder {
 public:
  explicit NumberFinder(std::string_view text) : text_(text) {}

  void FindAmounts(const Pattern& amount) {
    Scan(text_, amount, [&](Span span, const auto&) {
      // The dollar sign stays outside the entity, so "$12" becomes "$[AMOUNT]". No look at earlier
      // findings is needed, as this kind is searched first.
      if (BytesBefore(text_, span.start, 1) == "$") Add("AMOUNT", span);
      return Resume::kPastMatch;
    });
  }

  void FindByDigitCount(const DigitCountClassifier& classifier) {
    Scan(text_, classifier.digit_sequence_pattern, [&](Span span, const auto&) {
      // A run of digits that fits no rule isn't taken, which leaves it to the kinds of number that
      // follow.
      const DigitCountRule* rule = IsTaken(span) ? nullptr : RuleFor(classifier, span);
      if (rule) Add(rule->tag, span);
      return Resume::kPastMatch;
    });
  }

  void FindStructured(const RegexRule& rule) {
    Scan(text_, rule, [&](Span span, const auto&) {
      // Moving by one byte lets the pattern match behind what is taken: in "$1-2-3" the amount
      // holds "1", so "1-2" is refused and "2-3" is found.
      if (IsTaken(span)) return Resume::kAtNextByte;
      Add(rule.replacement, span);
      return Resume::kPastMatch;
    });
  }

  void FindStandalone(const StandaloneNumber& number) {
    Scan(text_, number.rule, [&](Span span, const auto&) {
      // One of the three is enough. Digits are counted, not bytes, so separators don't help a
      // short number over the minimum.
      const bool harmless =
          CountDigits(span.In(text_)) < number.min_digits ||
          number.operational_context_before.Find(BytesBefore(text_, span.start, kOperationalBytesBefore)) ||
          AnyFound(number.operational_context_after, BytesAfter(text_, span.end, kOperationalBytesAfter));
      if (!harmless && !IsTaken(span)) Add("NUMBER", span);
      return Resume::kPastMatch;
    });
  }

  void FindThreeDigits(const ThreeDigitNumber& number) {
    Scan(text_, number.pattern, [&](Span span, const auto&) {
      // Goes on at the next byte instead of past the match, since these digits are merely the tail
      // of something longer.
      if (EndsLongerNumber(span)) return Resume::kAtNextByte;
      const bool harmless =
          number.operational_before_pattern.Find(
              BytesBefore(text_, span.start, number.context_chars_before)) ||
          number.operational_after_pattern.Find(BytesAfter(text_, span.end, number.context_chars_after));
      if (!harmless && !IsTaken(span)) Add("NUMBER", span);
      return Resume::kPastMatch;
    });
  }

  Entities Result() && {
    // Findings were added kind by kind, not by their place in the text.
    SortByStart(found_);
    return std::move(found_);
  }

 private:
  const DigitCountRule* RuleFor(const DigitCountClassifier& classifier, Span span) const {
    const std::int32_t digits = CountDigits(span.In(text_));
    // The minimum goes before the rules: with a minimum of 5, a rule for 4 digits doesn't apply.
    if (digits < classifier.min_digits) return nullptr;
    std::string context(BytesBefore(text_, span.start, classifier.context_chars_before));
    // The space keeps the words of both sides from running together. The number itself isn't part
    // of the context.
    context.append(" ").append(BytesAfter(text_, span.end, classifier.context_chars_after));
    // The first rule that fits wins, so the order in the rules matters. The pointer leads into the
    // classifier, which has to outlive its use.
    for (const DigitCountRule& rule : classifier.rules)
      if (std::ranges::count(rule.digit_counts, digits) > 0 && rule.context_pattern.Find(context))
        return &rule;
    return nullptr;
  }

  // The last three digits of "12345" or "12,345" are no number of three digits.
  bool EndsLongerNumber(Span span) const {
    // Two bytes are enough to see a digit with or without a separator: "12" before the 345 of
    // "12345", "2," before that of "12,345".
    static const Pattern& rest = Pattern::Lasting(R"(\d[.,]?$)");
    return rest.Find(BytesBefore(text_, span.start, 2)).has_value();
  }

  // This check makes the order of the Find calls a ranking: what an earlier kind has found is
  // closed to later ones.
  bool IsTaken(Span span) const {
    return std::ranges::any_of(found_,
                               [&](const auto& entity) { return SpanOf(entity, text_).Overlaps(span); });
  }

  void Add(const std::string& tag, Span span) {
    if (span.start < span.end) found_.push_back(RuleEntity(tag, span, span.In(text_)));
  }

  // The text isn't copied and must outlive the finder.
  const std::string_view text_;
  Entities found_;
};

// Networks tend to take "my name is" for a part of the name.
void StripPrefix(const std::vector<Pattern>& prefixes, std::string_view text, PIIEntity& entity) {
  const Span span = SpanOf(entity, text);
  for (const Pattern& prefix : prefixes) {
    const std::optional<Pattern::Match> match = prefix.Find(span.In(text));
    if (!match || match->Start() != 0) continue;
    const auto start = static_cast<std::int32_t>(span.start + match->End());
    // An entity that is nothing but the prefix stays whole, as it would be empty otherwise. After
    // the first prefix that matches no other is tried.
    if (start < entity.end_) entity.start_ = start;
    return;
  }
}

bool OverlapsDateOfBirth(const PIIEntity& date, const Entities& entities) {
  return std::ranges::any_of(entities, [&date](const PIIEntity& entity) {
    return UpperTag(entity) == "DOB" && date.start_ < entity.end_ && entity.start_ < date.end_;
  });
}

}  // namespace

Entities FindAllEntities(const PIIRules& rules, std::string_view text, Entities model_entities) {
  // Prefixes go before the merge, in which an earlier start would win over a rule's finding.
  for (PIIEntity& entity : model_entities) StripPrefix(rules.model_entity_prefix_strip, text, entity);
  Entities found = find_date_entities(rules, text);
  // The rule's date is mostly the longer one and wins the merge; it must not lose what the network knew.
  for (PIIEntity& date : found)
    if (date.tag_ == "DATE" && OverlapsDateOfBirth(date, model_entities)) date.tag_ = "DOB";
  // With both switches off no numbers are looked for, amounts included.
  if (rules.pure_number_rescue.enabled || rules.number_rules.standalone_number.enabled)
    for (PIIEntity& number : find_number_entities(rules, text)) found.push_back(std::move(number));
  return merge_entities(rules, std::move(model_entities), found);
}

Entities find_date_entities(const PIIRules& rules, std::string_view text) {
  Entities dates;
  for (const RegexRule& rule : rules.date_rules.find_entity_patterns)
    for (const Span& span : FindDates(rule, text))
      dates.push_back(RuleEntity(rule.replacement, span, span.In(text)));
  return WithoutOverlaps(rules, std::move(dates));
}

Entities find_number_entities(const PIIRules& rules, std::string_view text) {
  const NumberRules& numbers = rules.number_rules;
  NumberFinder finder(text);
  finder.FindAmounts(numbers.dollar_amount_pattern);
  if (numbers.digit_count_classifier) finder.FindByDigitCount(*numbers.digit_count_classifier);
  for (const RegexRule& rule : numbers.structured_patterns) finder.FindStructured(rule);
  if (numbers.standalone_number.enabled) finder.FindStandalone(numbers.standalone_number);
  if (numbers.three_digit_number) finder.FindThreeDigits(*numbers.three_digit_number);
  return std::move(finder).Result();
}

Entities merge_entities(const PIIRules& rules, Entities model_entities, const Entities& rule_entities) {
  // The network's entities come first in the list, which decides between two of the same place and
  // length.
  model_entities.insert(model_entities.end(), rule_entities.begin(), rule_entities.end());
  return WithoutOverlaps(rules, std::move(model_entities));
}

std::string apply_date_catchall(const PIIRules& rules, std::string text) {
  for (const RegexRule& rule : rules.date_rules.find_entity_patterns) {
    const std::vector<Span> dates = FindDates(rule, text);
    // Goes from the last date to the first, since a tag differs in length from its date and would
    // shift the offsets behind it.
    for (auto date = dates.rbegin(); date != dates.rend(); ++date)
      text.replace(date->start, date->end - date->start, Bracketed(rule.replacement));
  }
  // These come last so that they can work on the tags just written, such as dropping the " at 9"
  // after "[DATE]".
  for (const ReplaceRule& rule : rules.date_rules.apply_extra_rules)
    text = rule.pattern.Replace(text, rule.replacement);
  return text;
}

}  // namespace talvo::nn
