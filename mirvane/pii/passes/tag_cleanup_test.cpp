// Fewer and plainer tags.
#include "pii/passes/test_cases.h"

namespace talvo::nn {
namespace {

// Checks the passes that thin out tags, mostly with categories shared by several tests. Each test
// adds the rules for one pass and pairs texts it should change with similar ones it should leave.
// SSN2 is listed under two categories, and the second test expects the first of them, ID.
const std::string kCategories = R"("tag_categories": {"NAME": ["FIRST", "LAST"], "EMAIL": [], "ADDRESS": [],
                                                      "ID": ["SSN2"], "GOV": ["SSN2"]})";

TEST(TagCleanup, RewritesAndKeepsTheAddressOfARun) {
  // The rule makes "[USER].[URL].[EMAIL]", where URL comes first and wins. In "bathe" the
  // lookbehind stops the rule, so the tags never become neighbours.
  ExpectRedactions(
      R"("cleanup_rules": {"rules": [{"pattern": "(?<!\\w)the (\\[\\w+\\]) dot ", "replacement": "$1."}],
                                        "adjacent_collapse": {"digital_id_tags": ["EMAIL", "URL"]}})",
      {{"the {USER:a} dot {URL:b}.{EMAIL:c}", "[URL]"},
       {"bathe {USER:a} dot {URL:b}", "bathe [USER] dot [URL]"},
       {"{USER:a}.{NAME:b}", "[USER].[NAME]"}});
}

TEST(TagCleanup, TurnsTagsIntoCategories) {
  ExpectRedactions(kCategories, {{"{FIRST:a} {LAST:b}{FIRST:c}, {LAST:d}", "[NAME], [NAME]"},
                                 {"{SSN2:a} {X2:b} {X2:c}", "[ID] [X2] [X2]"}});
}

TEST(TagCleanup, CollapsesRunsAndGroups) {
  // ADDRESS wins only behind NAME, so the reverse order stays. CITY is no category, which protects
  // its whole group, even with NAME and EMAIL in it.
  ExpectRedactions(kCategories + R"(, "tag_collapser": {
                       "group_glue_pattern": "\\[\\w+\\](?: at \\[\\w+\\])+",
                       "absorb_rules": [{"winner": "EMAIL", "absorbs": ["NAME"]}],
                       "directional_rules": [{"winner": "ADDRESS", "must_precede": "NAME"}]})",
                   {{"{FIRST:a}, {LAST:b} 55 {NAME:c} and {NAME:d}", "[NAME] and [NAME]"},
                    {"{CITY:a}, {CITY:b}", "[CITY], [CITY]"},
                    {"{NAME:a} at {ADDRESS:b} at {EMAIL:c}", "[EMAIL]"},
                    {"{NAME:a} at {ADDRESS:b}", "[ADDRESS]"},
                    {"{ADDRESS:a} at {NAME:b}", "[ADDRESS] at [NAME]"},
                    {"{ADDRESS:a} at {EMAIL:b}", "[ADDRESS] at [EMAIL]"},
                    {"{NAME:a} at {NAME:b}", "[NAME]"},
                    {"{NAME:a} at {EMAIL:b} at {CITY:c}", "[NAME] at [EMAIL] at [CITY]"}});
}

TEST(TagCleanup, PutsFillersBackWhileEachWordHasItsPlace) {
  // "Ann Lee" becomes a single tag, so the counts differ and even the real "um" stays redacted.
  ExpectRedactions(R"("filler_words_pattern": "\\b(?:um|uh)\\b")",
                   {{"{NAME:Um}, my name is {NAME:Uma}", "Um, my name is [NAME]"},
                    {"{NAME:um}, it is {NAME:Ann Lee}", "[NAME], it is [NAME]"}});
}

}  // namespace
}  // namespace talvo::nn
