// Which model computes an embedding, and what the caller is told when there is none.
#include "control/personalisation/voice_personalisation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "models/test_models.h"

namespace talvo {
namespace {

using testing::ElementsAre;

TEST(VoicePersonalisation, UsesTheNewestModelOnOneChannel) {
  VoicePersonalisation voices(test::TestModel(""));
  // The version comes from the file names gathered at construction; no model has been loaded at
  // this point.
  EXPECT_EQ(voices.GetModelVersion(), "1.10");
  // The pairs fold into 2, 5 and 1, and the 9 is dropped for want of a partner.
  std::vector<float> stereo = {1, 3, 4, 6, 1, 1, 9};
  std::string message;
  const nn::SpeakerEmbeddingInfo voice = voices.GetSpeakerEmbedding(stereo, 2, message);
  EXPECT_EQ(message, "Success");
  EXPECT_TRUE(voice.valid);
  EXPECT_THAT(std::get<std::vector<float>>(voice.speaker), ElementsAre(4, 10));
}

TEST(VoicePersonalisation, SaysWhyThereIsNoEmbedding) {
  struct Case {
    const char* directory;
    std::vector<float> samples;
    const char* expected;
  };
  // The cases are copied, not referenced, because the elements of an initializer list are const
  // and GetSpeakerEmbedding takes samples it may change. Each case also makes its own object, so
  // the broken model can't affect another case.
  for (auto [directory, samples, expected] :
       {Case{"", {}, "No Audio Samples"}, Case{"", {1, 2, 0}, "Validation Failed"},
        Case{"", {1}, "Validation Failed"}, Case{"absent", {1, 2}, "No Valid Models"},
        Case{"broken", {1, 2}, "Embedding Extraction Failed"}}) {
    std::string message;
    EXPECT_FALSE(
        VoicePersonalisation(test::TestModel(directory)).GetSpeakerEmbedding(samples, 1, message).valid);
    EXPECT_EQ(message, expected);
  }
  EXPECT_EQ(VoicePersonalisation(test::TestModel("absent")).GetModelVersion(), "0.0");
}

}  // namespace
}  // namespace talvo
