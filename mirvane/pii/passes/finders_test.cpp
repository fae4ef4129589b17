// Dates and numbers that the rules find, and which of two findings stays.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// No pass runs: all that was found is redacted.
const std::string kFindOnly = R"("pipeline_order": ["redact"], )";

TEST(Finders, FindDates) {
  // The patterns are added to the built-in ones, which find the first dates. In "5 March 2024"
  // both kinds match and the earlier start wins, so MONTH shows up just where no day stands before
  // it. "x*" matches nothing but empty places here and leaves no tag. A date takes over DOB from
  // the network, but not CITY.
  ExpectRedactions(kFindOnly + R"("date_rules": {"find_entity_patterns": [
                       {"pattern": "(?i)march \\d{4}", "tag": "month"},
                       {"pattern": "(?<=\\bon\\s)Monday", "tag": "DAY"},
                       {"pattern": "x*", "tag": "X"}]})",
                   {{"12th of January 2024, 3 feb or 3 May", "[DATE], [DATE] or 3 May"},
                    {"[3 Jan, 4 Jan]", "[3 Jan, 4 Jan]"},
                    {"5 March 2024 or MARCH 2025", "[DATE] or [MONTH]"},
                    {"on Monday, on monday, by Monday", "on [DAY], on monday, by Monday"},
                    {"5 {dob:March} 2024 or 6 {CITY:March}", "[DOB] or [DATE]"}});
}

TEST(Finders, FindEachKindOfNumberWhereThoseBeforeFoundNothing) {
  // An amount is searched first, so "card" doesn't make $123456 a card. Both rules fit "Card
  // 123-456" with its six digits, and the first wins. 1234 stays under the minimum of 5 although a
  // rule lists 4 digits, and falls to the standalone numbers. 1234-5 has five digits, for which
  // there is no rule, so the structured pattern gets it.
  ExpectRedactions(kFindOnly + R"("number_rules": {
                       "digit_count_classifier": {"digit_sequence_pattern": "\\d[\\d-]+", "min_digits": 5,
                           "context_chars_before": 8, "context_chars_after": 8, "rules": [
                           {"digit_counts": [4, 6], "context_pattern": "card", "tag": "CARD"},
                           {"digit_counts": [6, 7], "context_pattern": "card|phone", "tag": "PHONE"}]},
                       "structured_patterns": [{"pattern": "(?<!\\w)\\d+-\\d+", "tag": "ID"}],
                       "three_digit_number": {"pattern": "\\b\\d{3}\\b", "operational_before_pattern": "room $",
                                              "operational_after_pattern": "^ miles"}})",
                   {{"card $123456 or 12 dollars", "card $[AMOUNT] or 12 dollars"},
                    {"Card 123-456", "Card [CARD]"},
                    {"123456 phone", "[PHONE] phone"},
                    {"card 1234567", "card [PHONE]"},
                    {"card 1234", "card [NUMBER]"},
                    {"card, you see, 123456 is no phone", "card, you see, [NUMBER] is no phone"},
                    {"1234-5 a1-2-3 $1-2-3", "[ID] a1-[ID] $[AMOUNT]-[ID]"},
                    {"123, Room 456, 789 Miles, a12345", "[NUMBER], Room 456, 789 Miles, a12345"}});
}

TEST(Finders, LeaveNumbersThatAreAboutTheBusiness) {
  // "Reference is" clears the number that follows, but "reference number" doesn't, and "of" before
  // "miles" breaks the link in the same way.
  ExpectRedactions(
      kFindOnly + R"("number_rules": {"standalone_number": {"min_digits": 5,
                       "operational_context_before": ["reference", "no."], "operational_context_after": "miles"}})",
      {{"Reference is 12345, no. 12345, 12345 Miles", "Reference is 12345, no. 12345, 12345 Miles"},
       {"reference number 12345, not 12345 of miles", "reference number [NUMBER], not [NUMBER] of miles"},
       {"only 1234", "only 1234"}});
}

TEST(Finders, LookForNumbersWhileOneOfTwoSwitchesIsOn) {
  const std::string off = kFindOnly + R"("number_rules": {"standalone_number": {"enabled": false}})";
  // The pure number rescue is still on, so the search runs and finds the amount; 1234 would be a
  // standalone number, and those are off.
  ExpectRedactions(off, {{"$12 1234", "$[AMOUNT] 1234"}});
  ExpectRedactions(off + R"(, "pure_number_rescue": {"enabled": false})", {{"$12 1234", "$12 1234"}});
}

TEST(Finders, KeepTheFirstThenTheLongestThenTheNetworks) {
  ExpectRedactions(kFindOnly + R"("model_entity_prefix_strip": {"patterns": [{}, {"pattern": "i am ?"}]})",
                   {{"{PHONE:12345}", "[PHONE]"},
                    {"{PHONE:123}45", "[NUMBER]"},
                    {"123{PHONE:45 x}", "[NUMBER]"},
                    {"{NAME:Ann }12345", "[NAME][NUMBER]"},
                    {"{NAME:I am Ann}, {NAME:I am}, {CITY:so I am Bo}", "I am [NAME], [NAME], [CITY]"}});
}

TEST(Finders, CatchTheDatesThatAreLeft) {
  // "[Day]" keeps the letter case of the rule, which shows that the catch-all wrote it: redaction
  // puts tags in upper case. The extra rule then finds "[DATE] at 9" and drops the time. A date
  // that stands in brackets already is left alone.
  ExpectRedactions(R"~("context_aware": {"date_classifier": {"applies_to_tags": ["DATE", "DAY"]}},
                       "date_rules": {
                           "find_entity_patterns": [{"pattern": "(?:Monday)?", "tag": "Day"}],
                           "apply_extra_rules": [{"pattern": "(?i)(\\[date\\]) at \\d", "replacement": "$1"}]})~",
                   {{"on Monday, 5th of March 1990 at 9.", "on [Day], [DATE]."}, {"[5 March]", "[5 March]"}});
}

}  // namespace
}  // namespace talvo::nn
