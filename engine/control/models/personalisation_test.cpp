// From a recording to the model that speaks with its voice.
#include "control/models/personalisation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/engine_bench.h"
#include "support/engine_log.h"

namespace talvo::control {
namespace {

using testing::HasSubstr;

TEST(Personalisation, NeedsAnAccentModelThatTakesEmbeddings) {
  for (const std::vector<std::string>& models : {std::vector<std::string>{"AT3.9.BASE.US"}, {}}) {
    EngineBench bench(models);
    EXPECT_FALSE(bench->personalisation().SetVoicePersonalisationFeature(true));
    std::vector<float> recording = {1, 2, 3};
    std::string message;
    EXPECT_FALSE(bench->personalisation().GetSpeakerEmbedding(recording, 1, message).valid);
    EXPECT_EQ(message, "Personalisation Disabled");
  }
}

TEST(Personalisation, ReloadsARunningAccentWithTheVoice) {
  EngineBench bench({"AT4.0.BASE.US", "OB-NC1.0", "wav2identity1.2"});
  Personalisation& personalisation = bench->personalisation();
  EXPECT_EQ(personalisation.GetPersonalisationModelVersion(), "1.2");
  ASSERT_TRUE(personalisation.SetVoicePersonalisationFeature(true));
  std::vector<float> recording = {1, 2, 3};
  std::string message;
  const nn::SpeakerEmbeddingInfo voice = personalisation.GetSpeakerEmbedding(recording, 1, message);
  ASSERT_TRUE(voice.valid) << message;

  EXPECT_FALSE(personalisation.ApplySpeakerEmbedding(voice));
  bench.Synthesis({.enable = true});
  EXPECT_FALSE(personalisation.ApplySpeakerEmbedding(voice));
  bench.Synthesis({.enable = true, .model = kAt});
  const support::EngineLog log;
  EXPECT_TRUE(personalisation.ApplySpeakerEmbedding(voice));
  EXPECT_TRUE(bench[kMic].engine->IsSynthesisEnabled()) << "the load has succeeded";
  bench.service.reset();  // ends the model's thread, which logs too
  EXPECT_THAT(log.Text(), HasSubstr("key:'at_masculine_vi_g_vad' procBufMS:100 with Speaker Embedding"));
}

}  // namespace
}  // namespace talvo::control
