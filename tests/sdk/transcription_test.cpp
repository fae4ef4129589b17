// Speech goes into a processor with ASR attributes, and comes back as text.
#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

#include "host.h"
#include "models/spoken_words.h"
#include "support/event.h"
#include "support/received.h"
#include "talvo/talvo.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Clock = std::chrono::steady_clock;

// In blocks of 100 ms, at ten times the pace of speech.
template <typename Push>
void Speak(const std::vector<float>& sound, const Push& push) {
  for (std::size_t done = 0; done < sound.size(); done += 1600) {
    push(&sound[done], 1600);
    std::this_thread::sleep_for(10ms);
  }
}

// The same turn again and again, for as long as `go_on` says.
template <typename Push, typename GoOn>
void SpeakTurns(const Push& push, const GoOn& go_on) {
  for (int turn = 0; turn < 100 && go_on(); ++turn) {
    Speak(test::Speech("one and one and one"), push);
    Speak(test::Pause(), push);
  }
}

class TranscriptionTest : public testing::Test {
 protected:
  void Start(const std::string& models = "call") {
    host_.params.models_dir = test::TestModel(models);
    sdk_ = host_.CreateSdk();
    ASSERT_TRUE(sdk_->ActivateApiKey("key").success);
  }

  // `also` runs at the beginning of each callback.
  std::unique_ptr<IAudioProcessor> Create(const std::function<void()>& also = [] {}) {
    const auto callback = [this, also](TextFrame&& frame) {
      also();
      frames_.Add(std::move(frame));
    };
    return sdk_->CreateAudioProcessor({.audio_attributes = {.sampling_rate = 16000, .model_name = "stt"},
                                       .asr_attributes = ASRAttributes{true, callback}});
  }

  static auto Into(IAudioProcessor& processor) {
    return [&processor](const float* samples, std::size_t count) {
      EXPECT_EQ(processor.ProcessFrame({samples, count}).frame_count, 0);
    };
  }

  std::vector<std::string> RedactedTexts() {
    std::vector<std::string> texts;
    for (const TextFrame& frame : frames_.All())
      texts.push_back(frame.transcript_data_.complete.at(0).redacted_text);
    return texts;
  }

  // Ends the SDK first. A process keeps the log of its first SDK, so there is one to read only when the test
  // runs alone, as ctest has it.
  void ExpectLogs(const auto& expected) {
    sdk_.reset();
    if (testing::UnitTest::GetInstance()->test_to_run_count() > 1) return;
    std::string text;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(host_.directory.path() / "logs")) {
      std::ifstream file(entry.path());
      text.append(std::istreambuf_iterator<char>(file), {});
    }
    EXPECT_THAT(text, expected);
  }

  Host host_;
  support::Received<TextFrame> frames_;
  std::shared_ptr<ITalvoAppSdk> sdk_;
};

TEST_F(TranscriptionTest, DeliversTheLastWordsRedactedBeforeTheProcessorHasGone) {
  Start();
  IAudioProcessor* processor = nullptr;
  processor = Create([&] { Speak(test::Speech("smith"), Into(*processor)); }).release();
  ASSERT_TRUE(processor);
  Speak(test::Speech("my name is john"), Into(*processor));
  delete processor;

  ASSERT_EQ(frames_.All().size(), 1);
  const TextFrame frame = frames_.All()[0];
  EXPECT_EQ(frame.type_, TranscriptType::TRANSCRIPTION);
  EXPECT_EQ(frame.transcript_data_.utterance_idx, 0);
  EXPECT_THAT(frame.transcript_data_.partial, IsEmpty());
  ASSERT_EQ(frame.transcript_data_.complete.size(), 1);
  EXPECT_EQ(frame.transcript_data_.complete[0].text, "my name is john");
  EXPECT_EQ(frame.transcript_data_.complete[0].redacted_text, "my name is [NAME]");
  ExpectLogs(AllOf(HasSubstr("[VadSegmenter] segment:"), Not(HasSubstr("john"))));
}

TEST_F(TranscriptionTest, GoesOnWhileOtherProcessorsEndOrAreRefused) {
  Start();
  auto first = Create();
  Speak(test::Speech("thank you"), Into(*first));
  for (const char* models : {"without_pii", "damaged_stt", "damaged_pii"}) {
    const auto first_sdk = sdk_;
    Start(models);
    EXPECT_FALSE(Create()) << models;
    sdk_ = first_sdk;
  }
  EXPECT_TRUE(Create());
  Speak(test::Speech("juliet"), Into(*first));
  first.reset();
  EXPECT_THAT(RedactedTexts(), ElementsAre("thank you [NAME]"));
  ExpectLogs(AllOf(HasSubstr("STT and PII model paths are required"),
                   HasSubstr("damaged_stt/STT1.0.ONNX.hdf5"), HasSubstr("damaged_pii/PII1.0.ONNX.hdf5")));
}

TEST_F(TranscriptionTest, HearsNothingWithoutTheModelThatFindsSpeech) {
  Start("without_vad");
  auto processor = Create();
  ASSERT_TRUE(processor);
  for (int i = 0; i < 10; ++i) Speak(test::Speech("my name is john smith"), Into(*processor));
  const Clock::time_point start = Clock::now();
  processor.reset();
  EXPECT_LT(Clock::now() - start, 4s);  // less than a drain may take
  EXPECT_THAT(frames_.All(), IsEmpty());
  ExpectLogs(HasSubstr("Failed to load VAD model"));
}

TEST_F(TranscriptionTest, LosesTheOpenTurnsWhenTheSdkEndsFirst) {
  Start();
  auto processor = Create();
  Speak(test::Speech("my name is john"), Into(*processor));
  sdk_.reset();
  Speak(test::Speech("hello"), Into(*processor));
  processor.reset();
  EXPECT_THAT(frames_.All(), IsEmpty());
}

// Whichever of the two ends comes second must not return while the first still waits for a callback: the host
// frees what that callback uses.
TEST_F(TranscriptionTest, RunsNoCallbackAfterEitherOfTwoEndsAtOnce) {
  for (const bool sdk_first : {false, true}) {
    Start();
    std::atomic<bool> called = false;
    support::Event calling;
    std::promise<void> second_end;
    const std::shared_future<void> returned = second_end.get_future();
    auto processor = Create([&] {
      called = true;
      calling.set();
      EXPECT_EQ(returned.wait_for(500ms), std::future_status::timeout) << "SDK first: " << sdk_first;
    });
    if (sdk_first) {
      SpeakTurns(Into(*processor), [&] { return !called; });
    } else {
      Speak(test::Speech("hello"), Into(*processor));
    }

    const std::jthread first([&] { sdk_first ? sdk_.reset() : processor.reset(); });
    EXPECT_TRUE(calling.wait());
    std::this_thread::sleep_for(50ms);  // a head start; without it the two only change places
    sdk_first ? processor.reset() : sdk_.reset();
    second_end.set_value();
  }
}

TEST_F(TranscriptionTest, CallsBackNoMoreOnceItIsDestroyedInItsCallback) {
  Start();
  std::atomic<bool> called = false;
  support::Event silent;
  std::unique_ptr<IAudioProcessor> processor;
  processor = Create([&] {
    called = true;
    silent.wait();
    processor.reset();
  });
  SpeakTurns(Into(*processor), [&] { return !called; });
  silent.set();
  frames_.Await(1);
  sdk_.reset();  // waits for the processor's end
  EXPECT_EQ(frames_.All().size(), 1);
}

// ---- From C ----------------------------------------------------------------------------------------------

struct CTranscriptionTest : testing::Test {
  void SetUp() override {
    const std::string models = test::TestModel("call");
    talvo_init_params params = talvo_init_params_default();
    params.storage_dir = host.params.storage_dir.c_str();
    params.models_dir = models.c_str();
    ASSERT_EQ(talvo_sdk_create(&params, &sdk), TALVO_OK);
    talvo_sdk_result* login = nullptr;
    ASSERT_EQ(talvo_sdk_activate_api_key(sdk, "key", &login), TALVO_OK);
    talvo_sdk_result_free(login);

    const talvo_asr_attributes asr{true, OnTranscript, this};
    talvo_processor_attributes attributes = talvo_processor_attributes_default();
    attributes.audio_attributes.sampling_rate = 16000;
    attributes.audio_attributes.model_name = "stt";
    attributes.asr_attributes = &asr;
    ASSERT_EQ(talvo_sdk_create_audio_processor(sdk, &attributes, &processor), TALVO_OK);
  }
  void TearDown() override { talvo_sdk_destroy(sdk); }

  // Destroys the processor, if nobody has begun to.
  static void OnTranscript(const talvo_text_frame* frame, void* user_data) {
    auto& test = *static_cast<CTranscriptionTest*>(user_data);
    talvo_processor_destroy(test.processor);
    test.texts.Add(frame->transcript_data.complete[0].redacted_text);
  }

  auto Push() const {
    return [this](const float* samples, std::size_t count) {
      talvo_audio_frame frame{samples, count};
      talvo_processor_process_frame(processor, &frame, &frame);
      EXPECT_EQ(frame.frame_count, 0);
    };
  }

  Host host;
  ::talvo_sdk* sdk = nullptr;
  talvo_processor* processor = nullptr;
  support::Received<std::string> texts;
};

TEST_F(CTranscriptionTest, DeliversTheLastWordsBeforeTheProcessorHasGone) {
  Speak(test::Speech("my name is john"), Push());
  EXPECT_EQ(talvo_processor_destroy(processor), TALVO_OK);
  EXPECT_THAT(texts.All(), ElementsAre("my name is [NAME]"));
}

TEST_F(CTranscriptionTest, CallsBackNoMoreOnceItIsDestroyedInItsCallback) {
  SpeakTurns(Push(), [&] { return texts.All().empty(); });
  EXPECT_EQ(talvo_sdk_destroy(sdk), TALVO_OK);
  EXPECT_EQ(texts.All().size(), 1);
}

}  // namespace
}  // namespace talvo
