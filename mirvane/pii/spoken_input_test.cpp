// From spoken forms to written ones.
#include <gmock/gmock.h>

#include "mirvane/mirvane.h"

namespace talvo::nn {
namespace {

// Runs whole sentences through normalize_pii_input(), so the cases also cover how its passes work
// on each other's results. One test has forms that must change, the other has near misses that
// must stay as they are.
TEST(SpokenInput, IsWrittenAsItWouldBeTyped) {
  // In the third case ", " is 2 bytes, within the gap of 3, so 1 and 42 join to 142, while " then
  // " is 6 and leaves the nine alone.
  const std::pair<const char*, const char*> cases[] = {
      {"my I, D or i,d and Ssn or ssn", "my ID or ID and SSN or ssn"},
      {"it is Number Five Number Six now", "it is 56 now"},
      {"number one, digit 42 then number nine then number zero number two.", "142 then number nine then 02."},
      {"a-b-number one number two thanks", "AB12 thanks"},
      {"the password is ann at home okay at last", "the password is ann@home okay at last"},
      {"my username has been set to ann 42", "my username has been set to ann42"},
      {"Pass key was a _ b", "Pass key was a_b"},
      {"password is a - b! [] yes", "password is a-b! [] yes"},
      {"passcode: a plus b plus c, d pound 1, e Star f, g asterisk h", "passcode: a+b plus c, d#1, e*f, g*h"},
      {"username: ann at the rate, home", "username: ann@home"},
  };
  for (const auto& [spoken, written] : cases) EXPECT_EQ(normalize_pii_input(spoken), written);
}

TEST(SpokenInput, LeavesOrdinaryTalkAlone) {
  // The gaps " and " and " [] " are 5 and 4 bytes, just over the limit.
  for (const char* text : {"", "number one and number two", "the answer is ann at home",
                           "number one [] number two", "x-number seventeen", "a plus b at the rate of 3 @ 5"})
    EXPECT_EQ(normalize_pii_input(text), text);
}

}  // namespace
}  // namespace talvo::nn
