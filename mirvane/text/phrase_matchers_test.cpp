// What the phrase matchers hear in an utterance.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mirvane/mirvane.h"

namespace talvo::nn {
namespace {

constexpr EOCChannel kAgent = EOCChannel::Agent;
constexpr EOCChannel kCustomer = EOCChannel::Customer;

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
    std::string text;
    Hit hit;
    std::vector<std::string> earlier = {};
  } cases[] = {
      {kAgent, "I'm transferring you to billing now", Hit::T1_Commit},
      {kAgent, "let me transfer you to our billing team", Hit::T2_VerbCommit},
      {kAgent, "while I transfer you, please note your ticket number", Hit::T2_Subordinate},
      {kAgent, "May I transfer you to a specialist?", Hit::T4_PermissionAsk},
      {kAgent, "please stay on the line while I connect you", Hit::T3_StayOnLine},
      {kAgent, wait, Hit::None},
      {kAgent, wait, Hit::T3_StayOnLine, {"hello", "I'll connect you with billing"}},
      {kAgent, wait, Hit::None, {"I'll transfer you", "after a short survey"}},
      {kAgent, "stay on the line", Hit::None, {"I'll transfer you"}},
      {kAgent, "can I place you on hold while I transfer you", Hit::None},
      {kAgent, "did you transfer me already", Hit::None},
      {kAgent, "yes", Hit::None},
      {kAgent, "", Hit::None},
      {kAgent, "let me" + Repeated(" just", 20'000), Hit::None},
      {kCustomer, "Yes.", Hit::T4_Accept},
      {kCustomer, " okay! ", Hit::T4_Accept},
      {kCustomer, "yes I will hold", Hit::None},
      {kCustomer, "I'm good, thanks", Hit::T4_Decline},
      {kCustomer, "I'm transferring you to billing now", Hit::None},
      {EOCChannel(2), "sure", Hit::T4_Accept},
  };
  for (const auto& [channel, text, hit, earlier] : cases) {
    EXPECT_EQ(MatchTransfer({text, channel, {}}, earlier), hit) << text.substr(0, 80);
  }
}

TEST(PhraseMatchers, TellVoicemailGreetings) {
  for (const std::string text : {
           "The person you are calling is not available",
           "Please leave a message after the tone.",
           "press one to leave a voicemail",
           "message for Anna",
           "For sales press 1, for anything else press 2",
           "she's away; I am not in today",
       }) {
    EXPECT_EQ(MatchVoicemail({text, kCustomer, {}}), VoicemailMatch::Hit::Voicemail) << text;
    EXPECT_EQ(MatchVoicemail({text, kAgent, {}}), VoicemailMatch::Hit::None) << text;
    EXPECT_EQ(MatchVoicemail({text, EOCChannel(2), {}}), VoicemailMatch::Hit::None) << text;
  }
  for (const std::string text : {"hi this is john", "press one", ""}) {
    EXPECT_EQ(MatchVoicemail({text, kCustomer, {}}), VoicemailMatch::Hit::None) << text;
  }
}

TEST(PhraseMatchers, NameTheirHits) {
  std::vector<std::string_view> names;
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
