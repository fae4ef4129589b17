// What the phrase matchers hear in an utterance.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mirvane/mirvane.h"

namespace talvo::nn {
namespace {

constexpr EOCChannel kAgent = EOCChannel::Agent;
constexpr EOCChannel kCustomer = EOCChannel::Customer;

// A count of zero or less gives the empty text.
std::string Repeated(const std::string& text, int times) {
  std::string result;
  while (times-- > 0) result += text;
  return result;
}

TEST(PhraseMatchers, TellTransfers) {
  using Hit = TransferMatch::Hit;
  const std::string wait = "please stay on the line for a moment";
  const struct {
    EOCChannel channel;
    Hit hit;
    std::string text;
    // The default lets a case leave out the earlier texts.
    std::vector<std::string> earlier = {};
  } cases[] = {
      {kAgent, Hit::T1_Commit, "I'm transferring you to billing now"},
      {kAgent, Hit::T2_VerbCommit, "let me transfer you to our billing team"},
      {kAgent, Hit::T2_Subordinate, "while I transfer you, please note your ticket number"},
      {kAgent, Hit::T4_PermissionAsk, "May I transfer you to a specialist?"},
      {kAgent, Hit::T3_StayOnLine, "please stay on the line while I connect you"},
      {kAgent, Hit::None, wait},
      {kAgent, Hit::T3_StayOnLine, wait, {"hello", "I'll connect you with billing"}},
      {kAgent, Hit::None, wait, {"I'll transfer you", "after a short survey"}},
      {kAgent, Hit::None, "stay on the line", {"I'll transfer you"}},
      {kAgent, Hit::None, "can I place you on hold while I transfer you"},
      {kAgent, Hit::None, "did you transfer me already"},
      {kAgent, Hit::None, "yes"},
      {kAgent, Hit::None, ""},
      {kAgent, Hit::None, "let me" + Repeated(" just", 20'000)},
      {kCustomer, Hit::T4_Accept, "Yes."},
      {kCustomer, Hit::T4_Accept, " okay! "},
      {kCustomer, Hit::None, "yes I will hold"},
      {kCustomer, Hit::T4_Decline, "I'm good, thanks"},
      {kCustomer, Hit::None, "I'm transferring you to billing now"},
      {EOCChannel(2), Hit::T4_Accept, "sure"},
  };
  for (const auto& [channel, hit, text, earlier] : cases) {
    // The text is cut in the message because one case has 100,006 bytes: "let me" and 20,000 times
    // " just". It has fillers but no verb, so the answer is None whether the search ends by itself
    // or at a limit.
    EXPECT_EQ(MatchTransfer({text, channel, {}}, earlier), hit) << text.substr(0, 80);
  }
}

TEST(PhraseMatchers, TellVoicemailGreetings) {
  // The texts fit different alternatives of the expression. The one about sales has two "press"
  // choices with only a comma and a few words between them; the last one is found in the middle of
  // a text.
  for (const std::string text : {
           "The person you are calling is not available",
           "Please leave a message after the tone.",
           "press one to leave a voicemail",
           "message for Anna",
           "For sales press 1, for anything else press 2",
           "she's away; I am not in today",
       }) {
    EXPECT_EQ(MatchVoicemail({text, kCustomer, {}}), VoicemailMatch::Hit::Voicemail) << text;
    // The same words from the agent, or from a channel that is neither, are no greeting.
    EXPECT_EQ(MatchVoicemail({text, kAgent, {}}), VoicemailMatch::Hit::None) << text;
    EXPECT_EQ(MatchVoicemail({text, EOCChannel(2), {}}), VoicemailMatch::Hit::None) << text;
  }
  // "press one" alone lacks both a second choice and any mention of voicemail or recording.
  for (const std::string text : {"hi this is john", "press one", ""}) {
    EXPECT_EQ(MatchVoicemail({text, kCustomer, {}}), VoicemailMatch::Hit::None) << text;
  }
}

TEST(PhraseMatchers, NameTheirHits) {
  std::vector<std::string_view> names;
  // Runs from one below the first value to one above the last, so both ends must give "?". This
  // also fixes the numbers of the enumerators: None is 0 and T4_Decline is 7.
  for (int hit = -1; hit <= 8; ++hit) names.push_back(to_string(TransferMatch::Hit(hit)));
  EXPECT_THAT(names,
              testing::ElementsAre("?", "-", "T1_Commit", "T2_VerbCommit", "T2_Subordinate", "T3_StayOnLine",
                                   "T4_PermissionAsk", "T4_Accept", "T4_Decline", "?"));
  EXPECT_EQ(to_string(VoicemailMatch::Hit::None), "-");
  EXPECT_EQ(to_string(VoicemailMatch::Hit::Voicemail), "Voicemail");
  EXPECT_EQ(to_string(VoicemailMatch::Hit(2)), "?");
}

}  // namespace
}  // namespace talvo::nn
