// Accent translation on the servers, which the stand-in for their client library plays.
#include "control/service/remote_feature.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/speaker_identity.h"
#include "ostrell/test_hooks.h"
#include "support/engine_bench.h"
#include "support/received.h"

namespace talvo::control {
namespace {

using remote::test::LastAudioParams;

class Remote : public testing::Test {
 protected:
  Remote() {
    RemoteSDKWrapper::GetInstance().UpdateRemoteInferencingSettings({.at = {{"sip.example.com"}}});
    bench_->personalisation().speaker_embedding_ = {.speaker = std::vector<float>{1}, .valid = true};
    bench_.Synthesis({.enable = true, .model = kAt, .gender = VoiceType::Feminine});
  }

  void Choose(const std::string& key, bool dynamic) {
    bench_->model_choice().ProcessSelectedModelsInfo({{.model_type = kAt,
                                                       .model_version = "7.0",
                                                       .is_outbound = true,
                                                       .ml_model_key = key,
                                                       .is_dynamic = dynamic}});
  }

  support::Received<PipelineState> states_;
  EngineBench bench_{{}, [this](EngineCallbacks& callbacks) {
                       callbacks.converter.pipeline_state = [this](PipelineState state, DeviceType) {
                         states_.Add(state);
                       };
                     }};
};

TEST_F(Remote, OpensItsSessionOnceTheGroupHasNamedTheModel) {
  bench_->remote_feature().SetTalvoMicStatus(true);
  Choose("any_voice", true);
  EXPECT_TRUE(states_.AwaitValue(PipelineState::RUNNING));
  EXPECT_EQ(LastAudioParams().model, "any_voice");
  EXPECT_FALSE(LastAudioParams().params.contains("speaker_embedding"));
  EXPECT_THAT(bench_.statuses, testing::ElementsAre("AT out 7.0 ready"));
  EXPECT_TRUE(bench_->remote_feature().IsRemoteInference());
  EXPECT_FALSE(bench_->remote_feature().IsRemoteInference(kSpeaker));

  bench_->directions().Stop();
  bench_->remote_feature().StopRemoteInferencing();
  EXPECT_FALSE(bench_[kMic].engine->UpdateLanguageConfig({})) << "there is no session any more";
}

TEST_F(Remote, SpeaksWithTheLatestVoice) {
  Choose("enrolled", false);
  bench_->personalisation().speaker_embedding_.speaker = std::vector<float>{2};
  bench_->remote_feature().SetTalvoMicStatus(true);
  EXPECT_EQ(LastAudioParams().model, "enrolled_Feminine");
  EXPECT_EQ(LastAudioParams().params["speaker_embedding"], SpeakerEmbeddingToBase64({2}));

  bench_->personalisation().ApplySpeakerEmbedding({.speaker = std::vector<float>{3}, .valid = true});
  EXPECT_EQ(LastAudioParams().params["speaker_embedding"], SpeakerEmbeddingToBase64({3}));
}

}  // namespace
}  // namespace talvo::control
