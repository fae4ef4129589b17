// The frame of the rules document, and the line that tells what it held.
#include "pii/rules/rules.h"

#include <nlohmann/json.hpp>

#include "pii/rules/sections.h"
#include "runtime/json.h"
#include "runtime/log.h"

namespace talvo::nn {
namespace {

// Reads the whole rules document into one PIIRules and logs what came of it. LoadRules parses the
// JSON and lets five readers, each for its own sections, write into the same struct, then takes
// over the pipeline order. This function changes nothing and runs last, so the line shows the
// finished rules. Nothing is caught here: an exception from a reader goes to the caller, and no
// summary is logged.
void LogSummary(const PIIRules& rules) {
  const ContextAware& context = rules.context_aware;
  const StringSet& reference_tags = rules.reference_id_context.applicable_tags;
  const StringSet& version_tags = rules.version_context.applicable_tags;
  // Values and placeholders pair up by position, so a new entry needs both at the same place; two
  // swapped counts would still compile and mislabel the log. Rules without an optional around them
  // count as present when they have tags, which makes version_ctx true for every document because
  // of its built-in rule.
  LogInfo(
      "PIIPostProcessor: loaded {} cleanup, {} email, {} date, {} structured_number rules, {} categories | "
      "p2={}, p3={}, 3digit={}, collapser={}, filler={}, guards={} | 0.0.6: etc={}, cc_ctx={}, year_abs={}, "
      "day_name={}, bare_ord={}, date_default={}, amount_default={}, rep_letter={}, ref_id={} (tags={}, "
      "before={}), date_words={}, amount_words={}, words_after={}, version_ctx={} (tags={}), "
      "pwd_lookback={}, pwd_fallback={}",
      rules.cleanup_rules.rules.size(), rules.email_rules.size(),
      rules.date_rules.find_entity_patterns.size(), rules.number_rules.structured_patterns.size(),
      rules.category_of_tag.size(), rules.spelled_pii.p2_comma_letters.has_value(),
      rules.spelled_pii.p3_spaced_letters.has_value(), rules.number_rules.three_digit_number.has_value(),
      rules.tag_collapser.has_value(), rules.filler_words_pattern.has_value(),
      rules.entity_guards.has_value(), rules.entity_type_cleanup.has_value(),
      rules.cc_context_pattern.has_value(), rules.year_absorption.has_value(),
      context.day_name_pattern.has_value(), context.bare_ordinal_pattern.has_value(),
      context.date_classifier.default_sensitive, context.amount_classifier.default_sensitive,
      rules.entity_guards && rules.entity_guards->repeated_letter_tags, !reference_tags.empty(),
      reference_tags.size(), rules.reference_id_context.chars_before, context.words_before_date,
      context.words_before_amount, context.words_after, !version_tags.empty(), version_tags.size(),
      rules.password_lookback.has_value(), rules.password_fallback.has_value());
}

}  // namespace

PIIRules LoadRules(std::string_view json) {
  const nlohmann::json parsed = ParseJson(json);
  const Section document(parsed);
  PIIRules rules;
  ReadOutputSections(document, rules);
  ReadCredentialSections(document, rules);
  ReadFinderSections(document, rules);
  ReadContextSection(document, rules);
  ReadFilterSections(document, rules);
  // Without an array the order that PIIRules starts with stays in force.
  if (document.HasArray("pipeline_order")) rules.pipeline_order = document.Texts("pipeline_order");
  LogSummary(rules);
  return rules;
}

}  // namespace talvo::nn
