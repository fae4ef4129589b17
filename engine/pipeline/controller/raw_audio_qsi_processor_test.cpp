// What tests/sdk/transcription_test.cpp can't see from outside.
#include "pipeline/controller/raw_audio_qsi_processor.h"

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/spoken_words.h"
#include "models/test_models.h"
#include "pipeline/stages/model_manager.h"
#include "support/temporary_directory.h"
#include "support/thread_cost.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

// Checks usage counting, redaction, the constructor's errors and the cost of a frame on processors
// built from the call models. Tests change the parameter members first and then call Create(),
// which reads them at that moment. Transcripts are collected in a plain vector without a lock, so
// they are read only after the processor has been destroyed and no callback can run any more.
class RawAudioQsiProcessorTest : public testing::Test {
 protected:
  std::unique_ptr<RawAudioQsiProcessor> Create() {
    return std::make_unique<RawAudioQsiProcessor>(params_, asr_, audio_, usage_);
  }

  const support::TemporaryDirectory directory_;
  InitParamsBase params_{.storage_dir = directory_.path(), .models_dir = test::TestModel("call")};
  std::vector<TextFrame> frames_;
  ASRAttributes asr_{.redaction = true, .callback_ = [this](TextFrame&& frame) { frames_.push_back(frame); }};
  // Zero channels are taken as one, so the first test's sound goes through as mono.
  AudioAttributes audio_{.sampling_rate = 16000, .channels = 0};
  std::shared_ptr<StreamUsage> usage_{new StreamUsage{"stream"}};
};

TEST_F(RawAudioQsiProcessorTest, CountsTheSoundForBothModelsAndRedactsOnlyWhenAsked) {
  asr_.redaction = false;
  auto processor = Create();
  const std::vector<float> speech = test::Speech("john smith");
  EXPECT_EQ(processor->ProcessFrame({speech.data(), speech.size()}).samples, nullptr);
  // A frame without samples is ignored. Had its 160 frames been counted, the durations below would
  // be 210'000.
  processor->ProcessFrame({nullptr, 160});
  // The speech had no silence after it, so the destructor has to end the turn and deliver it.
  processor.reset();
  ASSERT_EQ(frames_.size(), 1);
  EXPECT_EQ(frames_[0].transcript_data_.complete.at(0).text, "john smith");
  EXPECT_EQ(frames_[0].transcript_data_.complete.at(0).redacted_text, "");
  EXPECT_EQ(usage_->duration_us[static_cast<int>(ModelType::STT)], 200'000);
  EXPECT_EQ(usage_->duration_us[static_cast<int>(ModelType::PII)], 200'000);
  EXPECT_TRUE(usage_->ended);
}

TEST_F(RawAudioQsiProcessorTest, NeverPassesATextOffAsRedactedThatIsNot) {
  const TranscriptSegment segment = ToTextFrame({.text = "hello"}, false).transcript_data_.complete.at(0);
  EXPECT_EQ(segment.text, "hello");
  EXPECT_EQ(segment.redacted_text, "");
}

TEST_F(RawAudioQsiProcessorTest, TellsWhyItCantWork) {
  const auto create = [this] { Create(); };
  // Rates too low or too high to convert. The models load each time, since the rate is checked
  // after them.
  for (const std::uint32_t rate : {0, 62, 4'100'000}) {
    audio_.sampling_rate = rate;
    EXPECT_THAT(create, ThrowsMessage<std::runtime_error>(HasSubstr("Hz can't be converted")));
  }
  // The rate is still one that fails, but the missing models are noticed before it. In the same
  // way the missing callback below is noticed before the models.
  params_.models_dir = directory_.path();
  EXPECT_THAT(create, ThrowsMessage<std::runtime_error>("QSI failed to initialize"));
  asr_.callback_ = nullptr;
  EXPECT_THAT(create, ThrowsMessage<std::runtime_error>("ASR path requires a transcript sink"));
  const auto model =
      ModelManager<nn::ISTT>::Of(test::TestModel("call/STT1.0.ONNX.hdf5"), {"stt", "pnc", "itn"});
  // The one owner is the variable itself, so none of the failed constructors has kept a model.
  EXPECT_EQ(model.use_count(), 1) << "a controller was left behind";
}

TEST_F(RawAudioQsiProcessorTest, AllocatesNothingForAFrame) {
  audio_ = {.sampling_rate = 48000, .channels = 2};
  const auto processor = Create();
  // 9600 floats are 4800 stereo frames, which is 100 ms at 48000 Hz.
  const std::vector<float> stereo(9600);
  // Half a second of sound first, so that allocations made only at the start are not counted.
  for (int frame = 0; frame < 5; ++frame) processor->ProcessFrame({stereo.data(), 4800});
  const support::ThreadCost cost;
  // 50 seconds of sound without a pause, so the case in which sound has to be dropped is covered
  // too.
  for (int frame = 0; frame < 500; ++frame) processor->ProcessFrame({stereo.data(), 4800});  // some overflow
  EXPECT_EQ(cost.Allocations(), 0);
}

}  // namespace
}  // namespace talvo
