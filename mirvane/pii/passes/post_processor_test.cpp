// The order of the passes, and dates that are kept from them.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// Each case pairs a marked-up input, in which {CITY:Rome} stands for an entity over "Rome", with
// the text expected back. The cases differ in the pipeline order, so they pin down what depends on
// it: the list of entities can change the text only through a redaction that comes later, and a
// pass over the text lasts only until the next redaction. The remaining tests cover the two texts
// returned and the hiding of kept dates.
TEST(PostProcessor, RunsThePassesThatTheDocumentNames) {
  // An empty order still redacts, and so does one with an unknown name. With "redact" named twice,
  // the second starts from the input again: [EMAIL] is lost, and the filtered "Rome" comes back.
  const std::pair<std::string, const char*> orders[] = {
      {"[]", "Rome [EMAIL] [NAME]"},
      {R"(["foo"])", "[CITY] a@b Mr [NAME]"},
      {R"(["never_redact_filter", "foo", "cleanup"])", "Rome a@b [NAME]"},
      {R"(["never_redact_filter", "context_aware_classify"])", "[CITY] a@b Mr [NAME]"},
      {R"(["tag_collapse", "never_redact_filter"])", "[CITY] a@b Mr [NAME]"},
      {R"(["email_catchall", "redact", "never_redact_filter"])", "[CITY] a@b Mr [NAME]"},
      {R"(["redact", "email_catchall", "cleanup"])", "[CITY] [EMAIL] [NAME]"},
      {R"(["redact", "email_catchall", "never_redact_filter", "redact"])", "Rome a@b Mr [NAME]"},
  };
  for (const auto& [order, redacted] : orders) {
    ExpectRedactions(R"("never_redact_tags": ["CITY"], "tag_categories": {"NAME": ["LAST"]},
                        "email_rules": {"rules": [{"pattern": "a@b", "replacement": "[EMAIL]"}]},
                        "cleanup_rules": {"rules": [{"pattern": "Mr ", "replacement": ""}]},
                        "pipeline_order": )" +
                         order,
                     {{"{CITY:Rome} a@b Mr {LAST:Lee}", redacted}, {"{LAST:}", ""}});
  }
}

TEST(PostProcessor, AlsoGivesTheTextWithTheFineTags) {
  const PIIPostProcessor rules(TestDocument(R"("tag_categories": {"NAME": ["FIRST", "LAST"]})"));
  // The offsets -1 and 99 lie outside the seven bytes of the text and must be cut to it.
  const auto [tidy, fine] = rules.run_postprocess("Ann Lee", {{"first", -1, 3}, {"last", 4, 99}});
  EXPECT_EQ(tidy, "[NAME]");
  EXPECT_EQ(fine, "[FIRST] [LAST]");
}

TEST(PostProcessor, HidesKeptDatesFromThePassesThatCatchDates) {
  const std::string kept = R"("date_rules": {"kept_date_dob_sentinel_wrap": true},
      "context_aware": {"date_classifier": {"applies_to_tags": ["DATE"]}},
      "password_repeat_redaction": {"cred_shape_pattern": "June"})";
  ExpectRedactions(kept, {{"5 March, {NAME:Ann}, 7 July, 5 March", "5 March, [NAME], 7 July, 5 March"},
                          {"{PASSWORD:x} on 7 June or 5 March", "[PASSWORD] on 7 [PASSWORD] or 5 March"}});
  // The second "redact" must hide the date anew, or "date_apply" would find it.
  ExpectRedactions(
      kept + R"(, "pipeline_order": ["context_aware_classify", "redact", "redact", "date_apply"])",
      {{"5 March", "5 March"}});
  // Here the date is back in the text before "date_apply" runs, so it is caught.
  ExpectRedactions(
      kept +
          R"(, "pipeline_order": ["context_aware_classify", "redact", "strip_kept_date_sentinel", "date_apply"])",
      {{"5 March", "[DATE]"}});
}

}  // namespace
}  // namespace talvo::nn
