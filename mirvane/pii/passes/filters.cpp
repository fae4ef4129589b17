// See filters.h.
#include "pii/passes/filters.h"

#include <utility>

#include <fmt/format.h>

#include "text/ascii.h"

namespace talvo::nn {
namespace {

// Settles whether an entity is redacted by changing its flag and noting the reason; the list keeps
// its length and order. A pass overwrites what an earlier one decided, so the order of calls
// counts. The first four passes clear the flag. The last three set it again on numbers that an
// earlier pass left in clear, and the very last also compares the noted reason, so a pass that
// writes another reason in between takes the entity out of its reach.
void KeepInClear(PIIEntity& entity, std::string reason) {
  entity.redact_ = false;
  entity.reason_ = std::move(reason);
}

void ForceRedaction(PIIEntity& entity, std::string reason) {
  entity.redact_ = true;
  entity.reason_ = std::move(reason);
}

bool AppliesTo(const ContextRule& rule, const PIIEntity& entity) {
  return rule.applicable_tags.contains(UpperTag(entity));
}

// The entity's text without the punctuation of the sentence that it ends.
std::string NumberCore(const PIIEntity& entity, std::string_view text) {
  std::string_view core = SpanOf(entity, text).In(text);
  // Strips a mix of these from the end: " 12, " loses a space and a comma here and its leading
  // space in trim.
  while (core.ends_with(',') || core.ends_with('.') || (!core.empty() && is_space(core.back())))
    core.remove_suffix(1);
  return trim(core);
}

// A number that is redacted already is left out, so a rescue doesn't write a new reason over the
// old one.
bool IsNumberInClear(const PIIEntity& entity, std::string_view text, const Pattern& number) {
  const std::string core = NumberCore(entity, text);
  return !entity.redact_ && !core.empty() && number.MatchWhole(core);
}

bool FollowsReferenceWords(const ReferenceIdContext& rule, const PIIEntity& entity, std::string_view text) {
  // A window in words goes before one in bytes. With 10 bytes, "Ticket is 1234" still shows the
  // word, while "ticket was 1234" shows just "icket was ".
  if (rule.window.words_before > 0)
    return rule.context_pattern.Find(WordsBefore(entity, text, rule.window)).has_value();
  const std::string_view before = BytesBefore(text, SpanOf(entity, text).start, rule.chars_before);
  return !before.empty() && rule.context_pattern.Find(before);
}

// The version or address that the entity is. A rule may have found only a part of it, and a network marks
// a word too many at times.
std::string_view DottedNumber(const PIIEntity& entity, std::string_view text) {
  static const Pattern& dotted_number = Pattern::Lasting(R"(\d+(?:\.\d+)+)");
  for (const Pattern::Match& number : dotted_number.FindAll(text)) {
    const Span span{number.Start(), number.End()};
    if (span.Overlaps(SpanOf(entity, text))) return span.In(text);
  }
  return "";
}

bool IsImpossibleAddress(const VersionContext& rule, const PIIEntity& entity, std::string_view number) {
  // Without a strict pattern in the rules no address counts as impossible.
  return rule.strict_ipv4_pattern && rule.ipv4_only_strict_check_tags.contains(UpperTag(entity)) &&
         !rule.strict_ipv4_pattern->MatchWhole(number);
}

}  // namespace

void apply_never_redact(const PIIRules& rules, std::string_view, Entities& entities) {
  for (PIIEntity& entity : entities) {
    if (rules.never_redact_tags.contains(UpperTag(entity)))
      KeepInClear(entity, "non-identifying tag (always kept)");
  }
}

void apply_compact_duration_filter(const PIIRules& rules, std::string_view text, Entities& entities) {
  for (PIIEntity& entity : entities) {
    const std::string quantity = TrimmedText(entity, text);
    // The whole text has to be a quantity: "24H " passes once trimmed, "24hx" doesn't. The tag
    // plays no part.
    if (!quantity.empty() && rules.compact_quantity_pattern.MatchWhole(quantity))
      KeepInClear(entity, "compact_duration (Ns|Nh|Nmin)");
  }
}

void apply_reference_id_filter(const PIIRules& rules, std::string_view text, Entities& entities) {
  const ReferenceIdContext& rule = rules.reference_id_context;
  for (PIIEntity& entity : entities)
    if (AppliesTo(rule, entity) && FollowsReferenceWords(rule, entity, text))
      KeepInClear(entity, rule.reason);
}

void apply_version_context_filter(const PIIRules& rules, std::string_view text, Entities& entities) {
  const VersionContext& rule = rules.version_context;
  for (PIIEntity& entity : entities) {
    if (!entity.redact_ || !AppliesTo(rule, entity)) continue;
    const std::string_view number = DottedNumber(entity, text);
    if (rule.dotted_numbers_only && number.empty()) continue;
    // The context takes in the entity itself, so "rev" within "rev7" counts too, but nothing after
    // the entity does.
    const std::string_view context = BytesAround(text, SpanOf(entity, text), rule.chars_before, 0);
    if (IsImpossibleAddress(rule, entity, number) || rule.context_pattern.Find(context))
      KeepInClear(entity, rule.reason);
  }
}

void apply_cc_number_rescue(const PIIRules& rules, std::string_view text, Entities& entities) {
  const CcNumberRescueContext& rule = rules.cc_number_rescue_context;
  for (PIIEntity& entity : entities) {
    if (!AppliesTo(rule, entity) || !IsNumberInClear(entity, text, rule.pure_number_pattern)) continue;
    // Looks on both sides. With 5 bytes after the number, "1234 card" is caught, while "1234,
    // card" is cut to ", car" and isn't.
    if (rule.context_pattern.Find(
            BytesAround(text, SpanOf(entity, text), rule.chars_before, rule.chars_after)))
      ForceRedaction(entity, rule.reason);
  }
}

void apply_sensitive_numeric_context_booster(const PIIRules& rules, std::string_view text,
                                             Entities& entities) {
  const SensitiveNumericContext& rule = rules.sensitive_numeric_context;
  for (PIIEntity& entity : entities) {
    if (!AppliesTo(rule, entity) || !IsNumberInClear(entity, text, rule.pure_number_pattern)) continue;
    if (rule.context_pattern.Find(WordsBefore(entity, text, rule.window)))
      ForceRedaction(entity, rule.reason);
  }
}

void apply_pure_number_rescue(const PIIRules& rules, std::string_view text, Entities& entities) {
  const PureNumberRescue& rule = rules.pure_number_rescue;
  if (!rule.enabled) return;
  for (PIIEntity& entity : entities) {
    // What was kept for another reason, such as a word nearby that explains it, stays in clear.
    if (entity.redact_ || entity.reason_ != rule.rescue_reason) continue;
    const std::string digits = TrimmedText(entity, text);
    // Just white space is trimmed, so "1.25" isn't a run of digits.
    if (!IsDigits(digits) || std::ssize(digits) < rule.min_digits) continue;
    if (rule.skip_if_dollar_prefix && BytesBefore(text, SpanOf(entity, text).start, 1) == "$") continue;
    // A rescued amount is shown as a number; for "123" the reason reads "pure 3-digit number
    // rescued".
    entity.tag_ = "NUMBER";
    ForceRedaction(entity, fmt::format("pure {}-digit number rescued", digits.size()));
  }
}

}  // namespace talvo::nn
