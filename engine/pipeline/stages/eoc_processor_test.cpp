/*
 * Checks the three steps from a turn to a proposed end: how a decision is classified, what a
 * call's history holds, and which frames the stage lets through. The fake model says yes to
 * everything and copies the history it is given into the fixture's `past_`, so the tests see what
 * the context remembered from what the model was shown. The context is called directly where only
 * the history matters, and through the stage's queue where the filter does.
 */
#include "pipeline/stages/eoc_processor.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "support/fake_speech_models.h"
#include "support/received.h"

namespace talvo::pipeline {
namespace {

using testing::ElementsAre;
using Transfer = nn::TransferMatch::Hit;

TEST(ClassifyEocDecisionTest, PutsTheMatchersBeforeTheModel) {
  const auto classify = [](const nn::EOCDecision& decision) -> std::string {
    const std::optional<EocCandidate> found = ClassifyEocDecision(decision, "A");
    if (!found) return "none";
    return fmt::format("{} {} {} {}{}", found->call_id, static_cast<int>(found->kind), found->rule,
                       found->probability, found->cancel ? " cancel" : "");
  };
  // A high probability alone is not enough as long as the model doesn't call it an end.
  EXPECT_EQ(classify({0.9F, false}), "none");
  EXPECT_EQ(classify({0.5F, true}), "A 2 eoc_model 0.5");
  // All three signs at once: voicemail wins over transfer and model, and the probability of 1 is
  // not taken over.
  EXPECT_EQ(classify({1, true, Transfer::T1_Commit, nn::VoicemailMatch::Hit::Voicemail}), "A 1 VM 0");
  for (const auto& [hit, rule] : {std::pair{Transfer::T1_Commit, "T1 0"},
                                  {Transfer::T2_VerbCommit, "T2 0"},
                                  {Transfer::T2_Subordinate, "T2 0"},
                                  {Transfer::T3_StayOnLine, "T3 0"},
                                  {Transfer::T4_PermissionAsk, "T4 0"},
                                  {Transfer::T4_Accept, "T4 0"},
                                  {Transfer::T4_Decline, "T4 0 cancel"}}) {
    // The model reports an end with probability 1 in each case, yet the kind stays 0, Transfer,
    // and the probability 0.
    EXPECT_EQ(classify({1, true, hit}), std::string("A 0 ") + rule);
  }
}

// Takes every utterance for the end, and keeps the history that came with the last.
struct EndlessModel : support::FakeModel<nn::IEOC> {
  // Refers to the fixture's vector, because the model itself disappears into the manager and can't
  // be asked later.
  explicit EndlessModel(std::vector<nn::EOCUtterance>& last_past) : last_past(last_past) {}
  nn::Result<nn::EOCScore> Score(const std::vector<nn::EOCUtterance>& past, const nn::EOCUtterance&,
                                 const std::vector<nn::EOCUtterance>&) override {
    // Replaced at each call, so it shows the history of the latest utterance only.
    last_past = past;
    return nn::EOCScore{1, true};
  }
  std::vector<nn::EOCUtterance>& last_past;
};

class EocProcessorTest : public testing::Test {
 protected:
  void LoadModel() {
    model_->Load([this] { return std::make_unique<EndlessModel>(past_); });
  }

  std::vector<nn::EOCUtterance> past_;
  const SharedModel<nn::IEOC> model_ = std::make_shared<ModelManager<nn::IEOC>>();
  const std::shared_ptr<EocCallContext> context_ = std::make_shared<EocCallContext>(model_);
};

TEST_F(EocProcessorTest, RemembersTheLastUtterancesOfEachCallEvenWithoutAModel) {
  // No model is loaded yet, so nothing is proposed, but all 65 are remembered, and the first falls
  // out of the 64 that are kept.
  for (int i = 1; i <= 65; ++i) EXPECT_FALSE(context_->OnUtterance("A", {std::to_string(i)}));
  context_->OnUtterance("B", {"other"});
  LoadModel();
  EXPECT_TRUE(context_->OnUtterance("A", {"last"}));
  ASSERT_EQ(past_.size(), 64);
  // The history ends with "65" and not with "last", as an utterance is judged before it joins the
  // history.
  EXPECT_EQ(past_.front().text + " " + past_.back().text, "2 65");

  context_->Forget("A");
  context_->OnUtterance("A", {"anew"});
  // Forgetting leaves nothing of the 64 earlier utterances, and the new one doesn't count as its
  // own past.
  EXPECT_EQ(past_.size(), 0);
  context_->OnUtterance("B", {"still there"});
  // Only "other" from the beginning: neither the utterances of A nor forgetting them has touched
  // B.
  EXPECT_EQ(past_.size(), 1);
}

// Of six frames four are refused: a partial one, one without text, one without a tag and one in
// listen mode. The last two frames each bring a candidate for A.
TEST_F(EocProcessorTest, JudgesOnlyFinalTurnsOfCalls) {
  LoadModel();
  support::Received<std::string> calls;
  // `calls` is declared before the stage, so it outlives the worker that writes to it. The `false`
  // makes this the customer's side.
  EocProcessor stage(context_, false, [&](const EocCandidate& candidate) { calls.Add(candidate.call_id); });
  for (TextFrame frame : std::vector<TextFrame>{{.tag_ = "A", .text_ = "partial", .partial_ = true},
                                                {.tag_ = "A"},
                                                {.text_ = "no call"},
                                                {.tag_ = std::string(kListenOnlyTag), .text_ = "no call"},
                                                {.tag_ = "A", .text_ = "first", .duration_ms_ = 7},
                                                {.tag_ = "A", .text_ = "second"}}) {
    stage.On(std::move(frame));
  }
  stage.Start();
  EXPECT_THAT(calls.Await(2), ElementsAre("A", "A"));
  // Ends the worker before the test reads `past_`, which the model fills on that thread without a
  // lock.
  stage.Stop();
  // The history of "second" holds just "first", so the refused frames were not remembered either.
  ASSERT_EQ(past_.size(), 1);
  EXPECT_EQ(past_[0].text, "first");
  EXPECT_EQ(past_[0].channel, nn::EOCChannel::Customer);
  // The frame has no start time and lasts 7 ms, so its end lies 7 ms after the clock's zero.
  EXPECT_EQ(past_[0].time, SystemTime(std::chrono::milliseconds(7)));
}

}  // namespace
}  // namespace talvo::pipeline
