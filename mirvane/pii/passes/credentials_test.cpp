// Passwords and e-mail addresses.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

TEST(Credentials, AreJoinedAndPartedForTheNetwork) {
  const PIIPostProcessor rules(TestDocument(R"~("input_normalization": {
      "password_lookback": {"trigger_pattern": "(?i)password", "pattern": "(?<!\\[)([A-Za-z]+) (\\d+)",
                            "no_join_words": ["IS"]},
      "credential_deglue": {"pattern": "(\\d)(?=thanks)"}})~"));
  // The second text lacks the trigger word, so "sun 42" isn't joined there; the other step works
  // without a trigger and sets a blank after the digit.
  const std::pair<std::string, const char*> cases[] = {
      {"Password: sun 42, Is 7, [tag 8", "Password: sun42, Is 7, [tag 8"},
      {"sun 42thanks", "sun 42 thanks"},
  };
  for (auto [text, prepared] : cases) {
    rules.apply_password_lookback(text);
    rules.apply_credential_deglue(text);
    EXPECT_EQ(text, prepared);
  }
}

TEST(Credentials, AreRedactedWhenTheyAreRepeated) {
  const std::string repeat = R"("password_repeat_redaction": {"window_words": 4, "reclassify_to": "again"})";
  // Four words are searched: "yes", "SUNNYday", "or" and "ab12", so "cd34" is out of reach. In the
  // fourth row the repeat "ab12" overlaps the ID entity, and the two come out as one tag. Nothing
  // before the password is looked at.
  ExpectRedactions(repeat, {{"{password:sunny1} yes SUNNYday or ab12 then cd34",
                             "[PASSWORD] yes [AGAIN] or [AGAIN] then cd34"},
                            {"{PASSWORD:sunny12day}, Sunny12day. 12ab34", "[PASSWORD], [AGAIN]. [AGAIN]"},
                            {"{PASSWORD:1sunny} sunny {ID:ab12}", "[PASSWORD] sunny [ID]"},
                            {"{PASSWORD:x} or {ID:my ab}12 ok", "[PASSWORD] or [ID] ok"},
                            {"{NAME:Ann} ab12 {PASSWORD:x}", "[NAME] ab12 [PASSWORD]"}});
  // A password that isn't redacted itself doesn't set off a search for repeats.
  ExpectRedactions(repeat + R"(, "never_redact_tags": ["PASSWORD"])", {{"{PASSWORD:x} ab12", "x ab12"}});
}

TEST(Credentials, AreRedactedWhenTheyAreAnnounced) {
  // In the third text "Sunnyday" is caught by the stem "sunny", but the last "sunny" lies more
  // than ten words after the tag. In the fourth the stem "pass" meets the second tag and must
  // leave it whole. The last text never mentions a password, so even the "_7" glued to the name
  // stays.
  ExpectRedactions(
      R"~("pipeline_order": ["redact", "password_fallback"], "password_fallback": {
                       "trigger_pattern": "(?i)password", "direct_pattern": "(?i)\\bis (?!\\[)([^\\s.]+)",
                       "state_words": ["Expired"]})~",
      {{"Password is sun1 you see. Bye", "Password is [PASSWORD]. Bye"},
       {"password is EXPIRED so it is {NAME:Ann} here", "password is EXPIRED so it is [NAME] here"},
       {"password is sunny1. Yes, Sunnyday. 1 2 3 4 5 6 7 8 sunny",
        "password is [PASSWORD]. Yes, [PASSWORD]. 1 2 3 4 5 6 7 8 sunny"},
       {"password is pass1. Now it is x.", "password is [PASSWORD]. Now it is [PASSWORD]."},
       {"password of {NAME:Ann}_7.b here", "password of [NAME] here"},
       {"it is {NAME:Ann}_7, it is late", "it is [NAME]_7, it is late"}});
}

TEST(Credentials, MailRulesApplyOneAfterTheOther) {
  ExpectRedactions(R"("email_rules": {"rules": [{"pattern": "(?i) at (\\w+) dot ", "replacement": "@$1."},
                                                {"pattern": "(?<!\\[)\\w+@[\\w.]+", "replacement": "[EMAIL]"}]})",
                   {{"ann AT home dot org, [bo@home", "[EMAIL], [bo@home"}});
}

}  // namespace
}  // namespace talvo::nn
