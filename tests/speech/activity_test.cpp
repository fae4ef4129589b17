// Finding speech in a stream.
#include <memory>
#include <stdexcept>

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// Feeds made-up audio to a voice activity detector in chunks of 1600 samples and checks the
// segments and onset callbacks that come back. Each test gets a new detector without a model,
// loads a network by its key, and sends its chunks in order, since times and states run on from
// one call to the next.
class VoiceActivity : public testing::Test {
 protected:
  // The segments that a chunk of 100 ms with this value completes.
  std::vector<SpeechSegment> Hear(float value) {
    return vad_->ProcessAudio(std::vector<float>(1600, value), false).value();
  }

  const std::unique_ptr<IVadProcessor> vad_{MirvaneVadProcessor_Create()};
};

TEST_F(VoiceActivity, CutsSpeechOutOfTheStream) {
  ASSERT_TRUE(vad_->LoadUnifiedModel(TestModel("activity.hdf5"), "loud").ok());
  std::size_t received = 0;
  std::vector<std::size_t> onsets;
  vad_->SetOnSpeechDetectedCallback([&] { onsets.push_back(received); });
  while (received < 51'200) {
    std::vector<float> chunk(1600);
    for (float& sample : chunk) {
      // Loud from 1040 to 2040 ms, at 16 samples a millisecond. The segment expected below lies 40
      // ms earlier, which is what GetLookAhead() gives.
      sample = received >= 16'640 && received < 32'640 ? 1 : 0;
      ++received;
    }
    const std::vector<SpeechSegment> segments = vad_->ProcessAudio(chunk, false).value();
    // The segment comes at 3100 ms, 1100 ms after its end, and the last chunk must not bring it
    // again.
    ASSERT_EQ(segments.size(), received == 49'600 ? 1 : 0) << received;
    for (const SpeechSegment& segment : segments) {
      EXPECT_EQ(segment.start_ms, 1000);
      EXPECT_EQ(segment.end_ms, 2000);
      EXPECT_EQ(segment.samples.size(), 16'000);
      EXPECT_FALSE(segment.forced);
    }
  }
  // Sample 16,640 is in the chunk that ends at 17,600, and the chunk is counted before
  // ProcessAudio() can call back.
  EXPECT_THAT(onsets, testing::ElementsAre(17'600));
}

TEST_F(VoiceActivity, TellsTheNetworkTheRate) {
  ASSERT_TRUE(vad_->LoadUnifiedModel(TestModel("activity.hdf5"), "rate").ok());
  EXPECT_EQ(vad_->GetInputFrequency().value(), 16'000);
  Hear(0);
  EXPECT_EQ(vad_->ProcessAudio({}, true).value().size(), 1);
}

TEST_F(VoiceActivity, ForgetsTheStreamWhenReset) {
  ASSERT_TRUE(vad_->LoadUnifiedModel(TestModel("activity.hdf5"), "first").ok());
  int onsets = 0;
  vad_->SetOnSpeechDetectedCallback([&] { ++onsets; });
  for (int chunk = 0; chunk < 20; ++chunk) Hear(0);
  EXPECT_EQ(onsets, 1);
  // The callback stays set. Without the reset the count would remain 1, as it did for twenty
  // chunks.
  vad_->ResetStates();
  Hear(0);
  EXPECT_EQ(onsets, 2);
}

TEST_F(VoiceActivity, FailsWithoutASoundModel) {
  EXPECT_EQ(vad_->GetBufferSize().value(), 1600);
  EXPECT_EQ(vad_->GetHopSizeSamples().value(), 160);
  EXPECT_EQ(vad_->GetLookAhead().value(), 40);
  EXPECT_EQ(vad_->GetInputFrequency().error(), ErrorCode::MODEL_NOT_LOADED);
  EXPECT_THROW(Hear(0), std::logic_error);
  for (const char* key : {"short", "two_rows"}) {
    vad_->ResetStates();
    // These networks load without an error; the failure shows when audio comes.
    ASSERT_TRUE(vad_->LoadUnifiedModel(TestModel("activity.hdf5"), key).ok());
    EXPECT_THROW(Hear(0), std::logic_error) << key;
  }
  for (const char* file : {"activity_without_metadata.hdf5", "activity_without_window.hdf5"}) {
    EXPECT_EQ(vad_->LoadUnifiedModel(TestModel(file), "loud").error(), ErrorCode::INTERNAL_ERROR) << file;
  }
}

}  // namespace
}  // namespace talvo::nn
