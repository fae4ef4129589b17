// Entities that can't be what their tag says.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// Runs labelled texts through the whole post-processor and compares what comes out: a dropped
// entity shows as its plain words, a kept or renamed one as its tag in brackets. Each test sets
// its pass up with a piece of the rules document, which ExpectRedactions hands to TestDocument.
// Numbers without a label can still come out as tags, because the other rules run too.
TEST(TypeCleanup, DropsWhatIsNoName) {
  // The object is left open, so that each use below can add settings before it closes the brace.
  const std::string names =
      R"("filler_words_pattern": "(?i)\\bum|uh\\b", "entity_type_cleanup": {"name_tags": ["name"])";
  ExpectRedactions(names + "}", {{"{NAME:12}, {NAME:123}, {CITY:12}", "12, [NUMBER], [CITY]"},
                                 {"{NAME:4111 1111?} {NAME:1-2} {NAME:$4.50}", "[NUMBER] 1-2 $4.50"},
                                 {"{NAME:-} {NAME:Jo} {NAME:AaA}", "- Jo AaA"},
                                 {"{NAME:Joe}, {NAME:J.}, {NAME:um Ann Lee}", "[NAME], [NAME], [NAME]"},
                                 {"{NAME:um I mean Ann}", "um I mean Ann"}});
  // With the three letter tests off only the filler word "UM" is still dropped. "123" falls short
  // of the 4 digits for a NUMBER but isn't short enough to be dropped.
  ExpectRedactions(
      names + R"(, "pure_digit_name_to_number_min": 4, "drop_name_no_alpha": false,
                       "drop_name_two_chars_or_less_alpha": false, "drop_name_single_repeated_letter": false})",
      {{"{NAME:123}, {NAME:-}, {NAME:Jo}, {NAME:aaa}, {NAME:UM}", "[NAME], [NAME], [NAME], [NAME], UM"}});
}

TEST(TypeCleanup, HasAPlainerFormForNamesOfDigits) {
  const std::string plain = R"("name_number_cleanup": {"name_tags": ["NAME"], "reclassify_tag": "ID"})";
  ExpectRedactions(plain, {{"{name:12}, {NAME:123}, {NAME:Jo}, {CITY:1}", "12, [ID], [NAME], [CITY]"}});
  // Even an empty entity_type_cleanup takes the place of the plain form: "123" becomes NUMBER and
  // not ID, and "Jo" is now dropped for its two letters.
  ExpectRedactions(plain + R"(, "entity_type_cleanup": {})", {{"{NAME:123}, {NAME:Jo}", "[NUMBER], Jo"}});
}

TEST(TypeCleanup, RenamesNumbersThatAreTooShort) {
  // The window is 5 bytes before and 6 after. In the last row the first "12" is followed by ",
  // visa" and stays a card number, while the second has only "isa, " before it and doesn't.
  ExpectRedactions(
      R"("cc_context_pattern": "visa", "entity_type_cleanup": {
                       "creditcard_min_digits": 3, "creditcard_below_min_context_window_chars": [5, 6]})",
      {{"{PHONENUMBER:555-1234}, {PHONENUMBER:(555) 123-4567}", "[FINANCIAL], [PHONENUMBER]"},
       {"{CREDITCARDNUMBER:1 2 3}, {CREDITCARDNUMBER:1 2}", "[CREDITCARDNUMBER], [CREDITCARDCVV]"},
       {"Visa {CREDITCARDNUMBER:12}", "Visa [CREDITCARDNUMBER]"},
       {"{CREDITCARDNUMBER:12}, visa, {CREDITCARDNUMBER:12}", "[CREDITCARDNUMBER], visa, [CREDITCARDCVV]"}});
  ExpectRedactions(R"("entity_type_cleanup": {"phonenumber_below_min_to_number": false})",
                   {{"{PHONENUMBER:12}, visa {CREDITCARDNUMBER:12}", "[PHONENUMBER], visa [CREDITCARDCVV]"}});
}

TEST(TypeCleanup, GivesBackPeriodsAndFindsDatesOfBirth) {
  // Only NAME gives its periods back, so the one in "Rome." goes with the city. With a window of
  // two words "born once on" is too far away, and numbers of nine or five digits are outside the
  // range.
  ExpectRedactions(R"("entity_type_cleanup": {"strip_trailing_period_tags": ["name"],
                       "dob_number_reclassify": {"context_pattern": "(?i)born", "context_window_words_before": 2}})",
                   {{"{NAME:Smith..} {CITY:Rome.} {NAME:..}", "[NAME].. [CITY] [NAME].."},
                    {"Born on {ID:05031990,} born 050390", "Born on [DOB] born [DOB]"},
                    {"born 050319901, born 05039, born once on 050390",
                     "born [NUMBER], born [NUMBER], born once on [NUMBER]"},
                    {"born {DATE:050390}", "born [DATE]"}});
}

TEST(TypeCleanup, GuardsAgainstNumbersOfWordsAndShortNames) {
  ExpectRedactions(
      R"("entity_guards": {"numeric_guard_tags": ["number"], "short_name_guard_tags": ["name"]})",
      {{"{NUMBER:twenty five}, {NUMBER:twenty 5}", "twenty five, [NUMBER]"},
       {"{NAME:Al}, {NAME:J.}, {NAME:aaa}, {CITY:Al}", "Al, [NAME], [NAME], [CITY]"}});
  // "Ali" goes by its length of 3. "aAaa" is longer and goes as one repeated letter, whatever its
  // case.
  ExpectRedactions(
      R"("entity_guards": {"numeric_guard": {"tags": ["id"], "only_words_pattern": "none"},
                       "short_name_guard": {"tags": ["name"], "max_chars": 3}, "repeated_letter_name_guard": 1})",
      {{"{ID:none}, {ID:five}, {NAME:Ali}, {NAME:aAaa}, {NAME:aaab}", "none, [ID], Ali, aAaa, [NAME]"}});
  ExpectRedactions(R"("entity_guards": {"repeated_letter_name_guard": {"tags": ["city"]}})",
                   {{"{CITY:B}, {NAME:B}", "B, [NAME]"}});
}

TEST(TypeCleanup, TakesAYearAfterADateForADate) {
  // The year has to follow the date with no comma between them, it has to fit the year pattern,
  // which 1850 doesn't, and a date that comes after it doesn't count.
  ExpectRedactions(R"("year_absorption": {"numeric_tags": ["number"], "date_tags": ["dob"]})",
                   {{"{DOB:June} 1998", "[DOB] [DATE]"},
                    {"{DOB:June}, 1998", "[DOB], [NUMBER]"},
                    {"{DOB:June} 1850", "[DOB] [NUMBER]"},
                    {"{CITY:Rome} 1998 {DOB:June}", "[CITY] [NUMBER] [DOB]"}});
}

}  // namespace
}  // namespace talvo::nn
