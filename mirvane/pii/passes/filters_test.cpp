// Entities that are kept in clear after all, and those that are redacted after all.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// Makes amounts of all numbers; they stay in clear since nothing speaks against it.
const std::string kNumbersInClear = R"("context_aware": {"amount_classifier": {
    "applies_to_tags": ["NUMBER", "AMOUNT"], "operational_before_patterns": ["fee"]}}, )";

TEST(Filters, KeepHarmlessTagsAndQuantities) {
  // Tags of entities are looked up in upper case, but the entry "city" stays as written, so it
  // matches nothing and Rome is redacted.
  ExpectRedactions(
      R"("never_redact_tags": ["GENDER", "city"], "compact_duration_pattern": "(?is)\\d+h")",
      {{"{gender:she} of {city:Rome}", "she of [CITY]"}, {"{ID:24H }or {ID:24hx}", "24H or [ID]"}});
}

TEST(Filters, KeepReferenceNumbers) {
  // Left without its closing brace, so that each case below can add its own window.
  const std::string rule =
      R"("reference_id_context": {"context_pattern": "ticket", "applicable_tags": ["number"])";
  // The last 10 bytes before the second number are "icket was ", which lack the first letter of
  // the word. The tag ID isn't among the applicable ones.
  ExpectRedactions(rule + R"(, "chars_before": 10})",
                   {{"Ticket is 1234, ticket was 1234", "Ticket is 1234, ticket was [NUMBER]"},
                    {"ticket {ID:a1}", "ticket [ID]"}});
  ExpectRedactions(rule + R"(, "context_window_words_before": 2})",
                   {{"ticket was 1234, ticket no was 1234", "ticket was 1234, ticket no was [NUMBER]"}});
  // Counted from the end of the entity, the number itself is one of the two words, so a single
  // word before it is left.
  ExpectRedactions(rule + R"(, "context_window_words_before": 2, "context_anchor": "entity_end"})",
                   {{"ticket 1234, ticket was 1234", "ticket 1234, ticket was [NUMBER]"}});
}

TEST(Filters, KeepVersionsAndImpossibleAddresses) {
  ExpectRedactions("", {{"Version {IPV4:10.2.3.4} by {NAME:Ann}", "Version 10.2.3.4 by [NAME]"},
                        {"{IPV4:300.1.1.1} or {IPV4:10.0.0.1} or {IP:300.1}", "300.1.1.1 or [IPV4] or [IP]"},
                        {"app" + std::string(60, ' ') + "1234", "app" + std::string(60, ' ') + "[NUMBER]"}});
  // This rule brings no strict check, so 300.1 is redacted, and "version" no longer helps. In the
  // last entity the word stands within the entity itself.
  ExpectRedactions(R"("version_context": {"context_pattern": "rev", "applicable_tags": ["id", "ipv4"]})",
                   {{"version {ID:7} {IPV4:300.1}, {ID:rev7}", "version [ID] [IPV4], rev7"}});
}

TEST(Filters, RedactLongNumbersThatNothingSpokeFor) {
  // 12 is too short, 1.25 isn't all digits, $123 has its dollar sign, and "fee" gave 1234 a reason
  // of its own. That leaves 123, whose tag changes from AMOUNT to NUMBER.
  ExpectRedactions(
      kNumbersInClear + R"("pure_number_rescue": {})",
      {{"{AMOUNT:123}, {AMOUNT:12}, {AMOUNT:1.25}, $123, fee 1234", "[NUMBER], 12, 1.25, $123, fee 1234"}});
  ExpectRedactions(kNumbersInClear + R"("pure_number_rescue": {"skip_if_dollar_prefix": false})",
                   {{"$123", "$[NUMBER]"}});
  ExpectRedactions(kNumbersInClear + R"("pure_number_rescue": {"enabled": false})", {{"1234", "1234"}});
}

TEST(Filters, RedactDigitsNearCardsAndCodes) {
  const std::string rules = kNumbersInClear + R"(
      "cc_number_rescue_context": {"context_pattern": "card", "chars_before": 9, "chars_after": 5},
      "sensitive_numeric_context": {"context_pattern": "pin", "applicable_tags": ["amount"],
                                    "context_window_words_before": 3})";
  // The word "fee" keeps the pure number rescue away, so what is redacted here is due to "card".
  // In the third case the word is cut off on both sides: ", car" after the first number and "d fee
  // is " before the second.
  ExpectRedactions(rules, {{"fee Card {NUMBER: 12, }", "fee Card [NUMBER]"},
                           {"fee 1234 card", "fee [NUMBER] card"},
                           {"fee 1234, card fee is 1234", "fee 1234, card fee is 1234"},
                           {"card {NUMBER:1 2} {AMOUNT:3} card", "card 1 2 3 card"},
                           {"pin {AMOUNT:12}", "pin 12"}});  // the usual order doesn't look for codes
  // The window of three words takes in the number, so "PIN" is found across one word but not
  // across two. The booster's name also runs the other two rescues, which redact the numbers of
  // the second case.
  ExpectRedactions(
      rules + R"(, "pipeline_order": ["context_aware_classify", "sensitive_numeric_context_booster"])",
      {{"PIN is {AMOUNT:12.} Pin it is {AMOUNT:12}", "PIN is [AMOUNT] Pin it is 12"},
       {"card {NUMBER:12} or {AMOUNT:123}", "card [NUMBER] or [NUMBER]"}});
}

}  // namespace
}  // namespace talvo::nn
