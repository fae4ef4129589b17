// Look-behinds, cut out and checked by hand.
#include "pii/rules/look_behind.h"

#include <gmock/gmock.h>

namespace talvo::nn {
namespace {

TEST(LookBehind, StillDecidesWhatIsReplaced) {
  const struct {
    const char* expression;
    const char* text;
    const char* replaced;
  } cases[] = {
      {R"((?<!\[)\d+)", "12 [34 a56", "<12> [34 a<56>"},
      {R"((?<!\w)\d(?!x))", "1 a2 _3 [4 5x é6", "<1> a2 _3 [<4> 5x é<6>"},
      {R"((?<!')\d)", "a1 2", "a1 <2>"},
      {R"((?<!\w)(?<!\[)\d)", "a1 [2", "a<1> [2"},  // the last one counts
      {R"((?<!a)(?<=b)\d)", "a1 c2", "a<1> c<2>"},  // forms without a check
      {R"((?:(?<=\bon\s)|(?<=\bat\s))(?<!\w)\d)", "1 on 2, at 3, upon 4, on  5, On 6",
       "1 on <2>, at <3>, upon 4, on  5, On 6"},
      {R"((?<!\[)^\d)", "123 4", "<1><2><3> 4"},  // each rest is a text of its own
      {R"((?<!\[)x*)", "a[bx", "<>a<>[b<x>"},
  };
  for (const auto& [expression, text, replaced] : cases) {
    const StrippedPattern stripped = strip_lookbehinds(expression);
    EXPECT_EQ(
        regex_replace_filtered(text, Pattern(stripped.pattern), "<$&>", stripped.lb_type, stripped.lb_words),
        replaced)
        << expression;
  }
}

}  // namespace
}  // namespace talvo::nn
