// Which dates and amounts are personal.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// Both arguments are pasted in as raw JSON members, so each must end with a comma unless it is
// empty. The result has no outer braces, which lets a test append further sections to it.
std::string Classifiers(const std::string& windows, const std::string& date_defaults = "") {
  return R"("pipeline_order": ["context_aware_classify"], "context_aware": {)" + windows + R"(
      "day_name_pattern": "monday", "bare_ordinal_pattern": "\\d+th",
      "date_classifier": {)" +
         date_defaults + R"("applies_to_tags": ["DATE", "DOB"],
          "sensitive_before_patterns": ["born"], "operational_before_patterns": ["due"],
          "operational_after_patterns": ["late"]},
      "amount_classifier": {"applies_to_tags": ["AMOUNT"], "currency_compatible_tags": ["CURRENCY"],
          "sensitive_before_patterns": ["salary"], "operational_before_patterns": ["fee"]}})";
}

TEST(Classification, JudgesADateByTheWordsAroundIt) {
  // Some rows turn on what touches the date. Next to "[X]" it stays in the text in spite of
  // "born"; next to a name entity it is redacted in spite of "due"; and two dates that touch,
  // "June" and "5", don't make fragments of each other, so "due" decides for both. In "born {DOB:
  // Monday}" the blank is trimmed off before the day name is compared.
  ExpectRedactions(Classifiers(""), {{"Born and due {date:today}", "Born and due [DATE]"},
                                     {"we met {DATE:today}", "we met today"},
                                     {"we met {DOB:today}", "we met [DOB]"},
                                     {"due {DOB:today}", "due today"},
                                     {"{DOB:today} is Late", "today is Late"},
                                     {"born {DOB: Monday}", "born  Monday"},
                                     {"born {DOB:5th}", "born [DOB]"},
                                     {"the {DOB:5th}", "the 5th"},
                                     {"born [X]{DOB:today} {DOB:today}[X]", "born [X]today today[X]"},
                                     {"due {DATE:June}{NAME:Bo}", "due [DATE][NAME]"},
                                     {"due {DATE:June}{DOB:5}", "due June5"}});
  // Left unset, the general default is not sensitive and the one for DOB is, as the "we met" rows
  // above show. Here each is turned round.
  ExpectRedactions(Classifiers("", R"("default_sensitive": true,)"),
                   {{"we met {DATE:today}", "we met [DATE]"}});
  ExpectRedactions(Classifiers("", R"("dob_default_sensitive": false,)"),
                   {{"we met {DOB:today}", "we met today"}});
}

TEST(Classification, JudgesAnAmountByTheWordsAroundIt) {
  // The "$500" isn't marked as an entity, yet the 500 is replaced: the amount is found by the
  // rules themselves, without the dollar sign. "salary" is asked for before "fee" and wins.
  ExpectRedactions(Classifiers(""),
                   {{"my salary fee is $500", "my salary fee is $[AMOUNT]"},
                    {"it is $500", "it is $500"},
                    {"{NAME:Bo}{AMOUNT:5}", "[NAME][AMOUNT]"},
                    {"{NAME:Bo}{AMOUNT:5}{CURRENCY:€}", "[NAME]5[CURRENCY]"},
                    {"salary [X]{AMOUNT:5} {AMOUNT:6}[X]", "salary [X]5 6[X]"},
                    {"salary [CURRENCY]{AMOUNT:5}[CURRENCY]", "salary [CURRENCY][AMOUNT][CURRENCY]"}});
}

TEST(Classification, LooksNoFartherThanItsWindows) {
  // The -1 for amounts falls back on the general two words. Before the second date these are "once
  // on", so "born" is out of reach; the one word after the second DOB is "too", so "late" isn't
  // seen.
  ExpectRedactions(Classifiers(R"("context_window_type": "word", "context_window_words_before": 2,
                                  "context_window_words_before_amount": -1, "context_window_words_after": 1,)"),
                   {{"born on {DATE:x}; born once on {DATE:x}", "born on [DATE]; born once on x"},
                    {"salary of {AMOUNT:5}; salary is of {AMOUNT:5}", "salary of [AMOUNT]; salary is of 5"},
                    {"{DOB:x} late {DOB:x} too late", "x late [DOB] too late"},
                    {"born" + std::string(200, ' ') + "{DATE:x}", "born" + std::string(200, ' ') + "x"}});
  // "born: " is just six bytes long; a second blank pushes the "b" out of the window. After the
  // date " late" fills the five bytes, while of ", late" the last letter is missing.
  ExpectRedactions(Classifiers(R"("context_window_before": 6, "context_window_after": 5,)"),
                   {{"born: {DATE:x}; born:  {DATE:x}", "born: [DATE]; born:  x"},
                    {"{DOB:x} late {DOB:x}, late", "x late [DOB], late"}});
}

TEST(Classification, RedactsTheYearAfterADateWithoutOne) {
  ExpectRedactions(Classifiers("") + R"(, "number_rules": {"standalone_number": {"enabled": false}})",
                   {{"{DATE:June} of 1990", "June of [DATE]"},
                    {"{DATE:June} or {DATE:July} 1990", "June or July [DATE]"},
                    {"{DATE:June 1989} or 1990", "June 1989 or 1990"},
                    {"{DATE:June} of {DATE:1990}", "June of 1990"},
                    {"{DATE:June} and then much later, in 1990", "June and then much later, in 1990"}});
}

}  // namespace
}  // namespace talvo::nn
