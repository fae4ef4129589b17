// Which documents load, and what the log says about them. What their rules do is tested in pii/passes.
#include "pii/rules/rules.h"

#include <gmock/gmock.h>

#include "pii/rules/test_document.h"
#include "runtime/log.h"

namespace talvo::nn {
namespace {

using testing::HasSubstr;
using testing::Not;

// Loads small rules documents and checks four outcomes: the line that sums up the rules in the
// log, a load that throws, faulty values that are passed over, and faults that cost just one
// section. Each case goes through TestDocument, which merges the changes into a document with the
// required keys. LogOfLoading captures stderr around LoadRules and gives back the log, with the
// rules in its second argument. A throw is recorded as a failure there and caught, so the capture
// is still ended and the next one can begin.
std::string LogOfLoading(const std::string& changes, PIIRules& rules) {
  init_logger();
  testing::internal::CaptureStderr();
  EXPECT_NO_THROW(rules = LoadRules(TestDocument(changes))) << changes;
  return testing::internal::GetCapturedStderr();
}

TEST(Rules, AreSummedUpInTheLog) {
  PIIRules rules;
  // With nothing but the required keys, one date rule is still counted, the built-in one, and
  // version_ctx is on with 11 tags, since a built-in rule stands in for the missing section. P2
  // and P3 count as enabled because neither has a switch.
  EXPECT_THAT(
      LogOfLoading("", rules),
      HasSubstr(
          "PIIPostProcessor: loaded 0 cleanup, 0 email, 1 date, 0 structured_number rules, 0 categories | "
          "p2=true, p3=true, 3digit=false, collapser=false, filler=false, guards=false | 0.0.6: etc=false, "
          "cc_ctx=false, year_abs=false, day_name=false, bare_ord=false, date_default=false, "
          "amount_default=false, rep_letter=false, ref_id=false (tags=0, before=40), date_words=5, "
          "amount_words=5, words_after=5, version_ctx=true (tags=11), pwd_lookback=false, "
          "pwd_fallback=false\n"));

  // The values are picked so that a wrong count shows. Two date patterns and the built-in one make
  // 3. The categories W, X, Y and Z make 4, though Z is given twice, once as a single text. The
  // tags "a", "A" and "B" make 2 after the change to upper case. As words, 3.9 is cut to 3 and
  // 1e99 becomes 2147483647. P2 keeps its pattern from the base document, since the merge adds
  // just the switch.
  const std::string full = R"~(
      "cleanup_rules": {"rules": [{"pattern": "a", "replacement": ""}]},
      "email_rules": {"rules": [{"pattern": "a", "replacement": ""}, {"pattern": "b", "replacement": ""}]},
      "date_rules": {"find_entity_patterns": [{"pattern": "a", "tag": "A"}, {"pattern": "b", "tag": "B"}]},
      "number_rules": {"structured_patterns": [{"pattern": "a", "tag": "A"}], "three_digit_number": {"pattern": "a"}},
      "tag_categories": {"A": ["W", "X", "Y"], "B": "Z", "C": ["Z"]},
      "spelled_pii": {"patterns": {"P2_comma_letters": {"enabled": false}}},
      "tag_collapser": {"group_glue_pattern": "a"}, "filler_words_pattern": "um",
      "entity_guards": {"repeated_letter_name_guard": true}, "entity_type_cleanup": {},
      "cc_context_pattern": "a", "year_absorption": {},
      "context_aware": {"context_window_type": "word", "context_window_words_before": 3.9,
                        "context_window_words_before_amount": 1e99, "context_window_words_after": 2,
                        "day_name_pattern": "a", "bare_ordinal_pattern": "a",
                        "date_classifier": {"default_sensitive": true}},
      "reference_id_context": {"context_pattern": "a", "applicable_tags": ["a", "A", "B"], "chars_before": 7},
      "version_context": {"context_pattern": "a", "applicable_tags": "A"},
      "input_normalization": {"password_lookback": {"trigger_pattern": "a", "pattern": "(?<!\\[)a"}},
      "password_fallback": {"trigger_pattern": "a", "direct_pattern": "a"})~";
  EXPECT_THAT(
      LogOfLoading(full, rules),
      HasSubstr(
          "PIIPostProcessor: loaded 1 cleanup, 2 email, 3 date, 1 structured_number rules, 4 categories | "
          "p2=false, p3=true, 3digit=true, collapser=true, filler=true, guards=true | 0.0.6: etc=true, "
          "cc_ctx=true, year_abs=true, day_name=true, bare_ord=true, date_default=true, "
          "amount_default=false, rep_letter=true, ref_id=true (tags=2, before=7), date_words=3, "
          "amount_words=2147483647, words_after=2, version_ctx=true (tags=1), pwd_lookback=true, "
          "pwd_fallback=true\n"));
}

TEST(Rules, AreRefusedWithAFault) {
  // In turn: no JSON at all, JSON that is no object, an object without the required keys, and a
  // syntax error.
  for (const char* text : {"", "[]", "{}", "{,}"}) EXPECT_ANY_THROW(LoadRules(text)) << text;
  // A null removes the key in the merge, so those entries test a missing key, not a null value.
  // The others give a wrong type, leave out a required key or hold a pattern that doesn't compile,
  // such as one with "(?i)" where no marker is expected. The last shows that a switch of the wrong
  // type ends the load even in a section whose other faults are forgiven.
  for (const char* changes : {
           R"("cleanup_rules": null)",
           R"("date_rules": null)",
           R"("date_rules": [])",
           R"("context_aware": 1)",
           R"("number_rules": {"dollar_amount_pattern": null})",
           R"("number_rules": {"digit_count_classifier": {}})",
           R"("number_rules": {"standalone_number": {"min_digits": true}})",
           R"("number_rules": {"standalone_number": {"enabled": 1}})",
           R"("number_rules": {"structured_patterns": [{"pattern": "a"}]})",
           R"("never_redact_tags": ["A", 1])",
           R"("tag_categories": ["A"])",
           R"("tag_collapser": {})",
           R"("context_aware": {"context_window_before": 9})",
           R"("context_aware": {"amount_classifier": []})",
           R"("context_aware": {"date_classifier": {"default_confidence": 1}})",
           R"("context_aware": {"date_classifier": {"sensitive_before_patterns": ["(?i)a"]}})",
           R"("cleanup_rules": {"rules": [{"pattern": "(?i)a", "replacement": ""}]})",
           R"("date_rules": {"apply_extra_rules": [{"pattern": "(?<=a)b", "replacement": ""}]})",
           R"("spelled_pii": {"connector": "("})",
           R"("phonetic_span_expansion": {})",
           R"("model_entity_prefix_strip": {"patterns": ["a"]})",
           R"("password_repeat_redaction": {"enabled": "yes"})",
       }) {
    // Built outside the expectation, so that a slip in the table's own JSON fails the test instead
    // of passing for a refusal by LoadRules.
    const std::string document = TestDocument(changes);
    EXPECT_ANY_THROW(LoadRules(document)) << changes;
  }
}

TEST(Rules, AreNotReadWhereTheyDoNotCount) {
  // Each value here has the wrong type or is a broken pattern, so reading it would throw or leave
  // a warning. A section may go unread because it is switched off or is no object, and a key
  // because another one decides, as word windows do over "context_window_before".
  for (const char* changes : {
           R"("unknown": 1, "pipeline_order": 1, "input_normalization": 1, "password_fallback": 1)",
           R"("number_rules": {"standalone_number": {"operational_context_after": ["("]}})",
           R"("context_aware": {"context_window_type": "word", "context_window_before": "many"})",
           R"("reference_id_context": {"chars_before": "many"})",
           R"("cc_number_rescue_context": {"enabled": false, "context_pattern": "("})",
           R"("compact_quantity_pattern": "", "compact_duration_pattern": "(")",
           R"("entity_type_cleanup": {"creditcard_below_min_context_window_chars": ["many"]})",
           R"("password_repeat_redaction": {"enabled": false, "stem_pattern": "("})",
       }) {
    PIIRules rules;
    // Not throwing is too little to ask: a forgiven fault would show up just as a warning with
    // "failed" in it.
    EXPECT_THAT(LogOfLoading(changes, rules), Not(HasSubstr("failed"))) << changes;
  }
}

TEST(Rules, LoseOnlyTheSectionWhereAFaultIsForgiven) {
  PIIRules rules;
  // Five faults in one document show that each section fails on its own and the load goes on to
  // the next. One "replacement" is a number, "(" doesn't compile, and password_fallback lacks its
  // "direct_pattern".
  const std::string log = LogOfLoading(R"(
      "input_normalization": {"password_lookback": {"trigger_pattern": "a", "pattern": "(?<=a)b"},
                              "credential_deglue": {"pattern": "a", "replacement": 1}},
      "password_fallback": {"trigger_pattern": "a"},
      "password_repeat_redaction": {"cred_shape_pattern": "("},
      "entity_type_cleanup": {"dob_number_reclassify": {}})",
                                       rules);
  for (const std::string section : {"password_lookback", "credential_deglue", "password_fallback",
                                    "password_repeat_redaction", "dob_number_reclassify"})
    EXPECT_THAT(log, HasSubstr("PIIPostProcessor: failed to load " + section + ": "));
  EXPECT_FALSE(rules.password_lookback || rules.credential_deglue || rules.password_fallback ||
               rules.password_repeat_redaction);
  // The fault lies in the inner section, so the one around it must survive without it.
  EXPECT_TRUE(rules.entity_type_cleanup && !rules.entity_type_cleanup->dob_number_reclassify);
}

}  // namespace
}  // namespace talvo::nn
