// Telling whether a call is ending.
#include <memory>
#include <stdexcept>

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// Asks an end-of-call detector about single utterances, with what was said before and after them,
// and checks its probability, its verdict and the phrases it found. Score() needs a loaded model,
// while Evaluate() also looks for phrases and answers without one. The network is chosen by file
// and key, and each test starts with a new detector that has none.
constexpr EOCChannel kAgent = EOCChannel::Agent;
constexpr EOCChannel kCustomer = EOCChannel::Customer;

class EndOfCall : public testing::Test {
 protected:
  void Load(const char* file, const char* key) {
    // ASSERT_TRUE leaves just this function, so a test goes on after a failed load, with the
    // failure recorded.
    ASSERT_TRUE(eoc_->LoadUnifiedModel(TestModel(file), key).ok());
  }

  const std::unique_ptr<IEOC> eoc_{MirvaneEOC_Create()};
};

TEST_F(EndOfCall, WeighsTheUtteranceAndItsPhrases) {
  Load("end.hdf5", "sure");
  const EOCDecision thanks = eoc_->Evaluate({}, {"thanks", kAgent, {}}, {}).value();
  EXPECT_FLOAT_EQ(thanks.probability, 0.98);
  EXPECT_TRUE(thanks.end_of_call);
  EXPECT_EQ(thanks.transfer, TransferMatch::Hit::None);
  EXPECT_EQ(thanks.voicemail, VoicemailMatch::Hit::None);

  const EOCDecision voicemail =
      eoc_->Evaluate({}, {"you have reached the voicemail of Anna", kCustomer, {}}, {}).value();
  EXPECT_FLOAT_EQ(voicemail.probability, 0.98);
  // The probability is the same 0.98 as above, yet the verdict differs. The speaker has changed
  // along with the phrase, so thresholds by channel bear on this case too.
  EXPECT_FALSE(voicemail.end_of_call);
  EXPECT_EQ(voicemail.transfer, TransferMatch::Hit::None);
  EXPECT_EQ(voicemail.voicemail, VoicemailMatch::Hit::Voicemail);
}

TEST_F(EndOfCall, ReadsWhatIsNearestToTheUtterance) {
  Load("bye.hdf5", "");
  // The window has room for three tokens; "agent", ":" and the words make one each.
  const EOCUtterance bye{"bye", kAgent, {}}, other{"other", kAgent, {}},
      long_bye{"one more thing bye", kAgent, {}};
  // The pack can't deduce a type from bare braces, so the calls below spell out Utterances{}.
  const auto probability = [this](const auto&... arguments) {
    return eoc_->Score(arguments...).value().probability;
  };
  using Utterances = std::vector<EOCUtterance>;
  EXPECT_EQ(probability(Utterances{other}, bye, Utterances{}), 1);
  EXPECT_EQ(probability(Utterances{bye}, other, Utterances{}), 0);
  EXPECT_EQ(probability(Utterances{}, long_bye, Utterances{}), 1);
  // The last three tokens count: "agent : other" pushes "bye" out here, while the line above still
  // ends in it.
  EXPECT_EQ(probability(Utterances{}, long_bye, Utterances{other}), 0);
  // The file's own threshold for customers is out of reach.
  EXPECT_TRUE(eoc_->Score({}, bye, {}).value().end_of_call);
  EXPECT_FALSE(eoc_->Score({}, {"bye", kCustomer, {}}, {}).value().end_of_call);
}

TEST_F(EndOfCall, TakesNoBooleanForAThreshold) {
  Load("true_threshold.hdf5", "sure");
  // Read as the number 1, the threshold would be above a score like the 0.98 that "sure" gives in
  // end.hdf5.
  EXPECT_TRUE(eoc_->Score({}, {"bye", kAgent, {}}, {}).value().end_of_call);
}

TEST_F(EndOfCall, StillHearsPhrasesWithoutAModel) {
  const EOCUtterance transfer{"let me transfer you", kAgent, {}};
  const auto expect_no_score = [&] {
    EXPECT_EQ(eoc_->Score({}, transfer, {}).error(), ErrorCode::MODEL_NOT_LOADED);
    const EOCDecision decision = eoc_->Evaluate({}, transfer, {}).value();
    EXPECT_EQ(decision.probability, 0);
    EXPECT_FALSE(decision.end_of_call);
    EXPECT_EQ(decision.transfer, TransferMatch::Hit::T2_VerbCommit);
  };
  expect_no_score();
  Load("end.hdf5", "sure");
  ASSERT_TRUE(eoc_->UnloadModel().ok());
  expect_no_score();
  // Loaded again so that the failing load has a model to drop; after the unload alone, the last
  // check would prove nothing.
  Load("end.hdf5", "sure");
  EXPECT_FALSE(eoc_->LoadUnifiedModel(TestModel("absent.hdf5"), "").ok());
  expect_no_score();
}

TEST_F(EndOfCall, RefusesANetworkWithoutAProbability) {
  Load("end.hdf5", "integer");
  EXPECT_THROW(eoc_->Score({}, {"bye", kAgent, {}}, {}), std::runtime_error);
}

}  // namespace
}  // namespace talvo::nn
