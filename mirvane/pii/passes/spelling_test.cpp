// Words that are spelled out.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// Runs texts with spelled-out words through the rules and checks both what is replaced and what is
// left. The first tests deal with letters and example words in plain text, the later ones with
// spellings whose example words have already become tags. Near misses stand beside the hits,
// because most of the care goes into not taking the end of a word or a short list for a spelling.
// The last test is about entities, which are widened before anything is redacted.
TEST(Spelling, IsRedactedWhole) {
  // Lists need three single letters: "a, b" and "J O" are too short, "bc" is no letter, and the J
  // of "xJ" belongs to a word. A lone letter must begin its example word, as b does Bravo but B
  // doesn't Charlie.
  ExpectRedactions("", {{"so: Bob, B as in one, O as in two. B as in three!", "so: [SPELLED_PII]!"},
                        {"B as in one, O as in two", "B as in one, O as in two"},
                        {"it is a, b,c; a, b; a, bc, d", "it is [SPELLED_PII]; a, b; a, bc, d"},
                        {"well, a, b, c", "well, [SPELLED_PII]"},
                        {"{A:x} J O H N or J O or xJ O H", "[A] [SPELLED_PII] or J O or xJ O H"},
                        {"b as in Bravo; B as in Charlie", "[SPELLED_PII]; B as in Charlie"}});
  ExpectRedactions(R"("spelled_pii": {"patterns": {"P2_comma_letters": {"enabled": false},
                                                   "P3_spaced_letters": {"enabled": false}}})",
                   {{"a, b, c or J O H N", "a, b, c or J O H N"}});
}

TEST(Spelling, LeavesTheWordBeforeItWhole) {
  // The last letter of "is", "it's" or "thus" is no single letter, so the replacement begins at
  // the J or the B after it.
  ExpectRedactions("", {{"it is J as in {FIRSTNAME:Jo}, O, H", "it is [SPELLED_PII]"},
                        {"it's {FIRSTNAME:Jo}, J as in {FIRSTNAME:Jo}", "it's [FIRSTNAME], [SPELLED_PII]"},
                        {"thus as in one. B as in two, O as in three", "thus as in one. [SPELLED_PII]"}});
}

TEST(Spelling, IsFoundBehindARunOfTags) {
  // The three cities form a run of their own without a spelled letter. The search must step over
  // it and go on to the J.
  ExpectRedactions("", {{"{CITY:a}, {CITY:b}, {CITY:c} and J as in {FIRSTNAME:Jo}, O, H",
                         "[CITY], [CITY], [CITY] and [SPELLED_PII]"}});
}

TEST(Spelling, DoesNotLookIntoTags) {
  // Both groups of this pattern begin with n, so the check of letter against word passes. While it
  // runs, a placeholder stands where [NANNY] was.
  ExpectRedactions(R"~("spelled_pii": {"patterns": {"P4_single_phonetic": {"pattern": "(n)a(n)"}}})~",
                   {{"{NANNY:x} nan", "[NANNY] [SPELLED_PII]"}});
}

TEST(Spelling, TakesTheMostFrequentTagOfItsExamples) {
  // Tags of persons don't count, so a lone FIRSTNAME gives [SPELLED_PII]. CITY wins by two to one
  // over STREET; at one each, the tag that comes first wins.
  ExpectRedactions("", {{"J as in {FIRSTNAME:Jo}, O, H; ok", "[SPELLED_PII]; ok"},
                        {"A as in {STREET:a}, B as in {CITY:b}, C as in {CITY:c}", "[CITY]"},
                        {"T as in {STREET:t}, A as in {CITY:a}, X", "[STREET]"},
                        {"it's as in {CITY:c}, O, H", "it's as in [CITY], O, H"},
                        {"xJ as in {CITY:c}, O, H", "xJ as in [CITY], O, H"}});
  // With CITY as the person tag, both cities drop out and the single FIRSTNAME is left.
  ExpectRedactions(R"("spelled_pii": {"patterns": {"P0_tagged_phonetic": {"person_tags": ["CITY"]}}})",
                   {{"A as in {CITY:a}, B as in {CITY:b}, C as in {FIRSTNAME:c}", "[FIRSTNAME]"}});
}

TEST(Spelling, EndsAfterTwentyOneReplacements) {
  std::string spelled;
  std::string redacted;
  for (int i = 0; i < 21; ++i) {
    spelled += "A B C; ";
    redacted += "[SPELLED_PII]; ";
  }
  // There are 22 spellings for 21 rounds, so the last one stays as it is.
  ExpectRedactions("", {{spelled + "A B C", redacted + "A B C"}});
}

TEST(Spelling, JoinsTheEntityThatItSpells) {
  // The \Z ties the spelling to the start of the entity, so "or" in between prevents the match. In
  // the first case NAME grows back to the j and covers CITY, hence one tag. Mary doesn't begin
  // with J and keeps her start.
  ExpectRedactions(R"("pipeline_order": ["phonetic_span_expansion"],
                      "phonetic_span_expansion": {"pattern": "(?i)(?<!\\w)\\b([a-z]) as in \\w+ \\Z"})",
                   {{"so j as in {CITY:Jena} {NAME:John} ok", "so [NAME] ok"},
                    {"J as in Jena {NAME:Mary}", "J as in Jena [NAME]"},
                    {"J as in Jena or {NAME:John}", "J as in Jena or [NAME]"}});
}

}  // namespace
}  // namespace talvo::nn
