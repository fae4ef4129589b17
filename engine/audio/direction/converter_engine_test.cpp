// An engine with real converters, between devices that the test plays.
#include "audio/direction/converter_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "audio/dump/audio_dump_manager.h"
#include "audio/dump/wav_handler.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/strings.h"
#include "mirvane/mirvane.h"
#include "models/spoken_words.h"
#include "models/test_models.h"
#include "pipeline/controller/qsi_controller.h"
#include "samples/audio_engine_exception.h"
#include "support/engine_log.h"
#include "support/received.h"
#include "support/temporary_directory.h"
#include "support/thread_cost.h"

namespace talvo {
namespace {

using Samples = std::vector<float>;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FieldsAre;
using ::testing::HasSubstr;
using ::testing::Pair;
using ::testing::StartsWith;
using ::testing::StrEq;
using ::testing::ThrowsMessage;
using ::testing::UnorderedElementsAre;

struct Source final : IAudioElement {
  Source(int rate, int channels)
      : IAudioElement(AudioElementType::RtAudioSource), rate(rate), channels(channels) {}
  AudioStreamError StartStream(StreamParams) override { return AudioStreamError::NoError; }
  AudioStreamError StopStream() override { return AudioStreamError::NoError; }
  int GetChannelCount() const override { return channels; }
  int GetDeviceSampleRate() const override { return rate; }

  const int rate, channels;
};

struct CountingGain final : IAGCProcessor {
  explicit CountingGain(std::size_t& heard) : IAGCProcessor("", 16000, 1, nullptr), heard(heard) {}
  void ProcessAudio(std::span<const float> samples) override { heard += samples.size(); }

  std::size_t& heard;
};

ModelLoadConfig Model(const char* file = "half.hdf5") {
  return ModelLoadConfig::ForModel(DeviceType::Microphone, ModelType::NoiseCancellation, 50, true,
                                   {.file = test::TestModel(file), .key = "snc_model"});
}

ModelLoadConfig Translation() {
  return ModelLoadConfig::ForLanguageTranslation(DeviceType::Microphone, 20, true, {"en-US", "es-ES", "c1"});
}

// Left and right differ; their mean is the level.
Samples Stereo(std::size_t frames, float level) {
  Samples samples(2 * frames);
  for (std::size_t i = 0; i < samples.size(); i += 2) samples[i] = 2 * level;
  return samples;
}

class Engine : public testing::Test {
 protected:
  Engine() {
    for (ConverterEngine* engine : {&mic_, &speaker_}) engine->Initialize("", "", 20, storage_.path());
  }

  // A stereo device at 48 kHz before the model at 16 kHz.
  void OpenMicrophone() {
    mic_.LoadModel(Model());
    mic_.AttachStreams(
        {.input = std::make_unique<Source>(48000, 2), .gain = std::make_unique<CountingGain>(gain_heard_)});
    mic_.CompleteMicAecSetup();
  }

  // All that a converter has ready.
  static Samples Drain(ConverterEngine& engine) {
    Samples all;
    for (float sample = 0; engine.ProcessRawOutSamples({&sample, 1});) all.push_back(sample);
    return all;
  }

  const support::TemporaryDirectory storage_;
  std::size_t gain_heard_ = 0;
  std::vector<StreamErrorInfo> errors_;
  ConverterEngine mic_{true, "Mic", "Speaker",
                       [this](const StreamErrorInfo& info) { errors_.push_back(info); }};
  ConverterEngine speaker_{false, "Mic", "Speaker", nullptr};
};

// ---- Sound -----------------------------------------------------------------------------------------------

TEST_F(Engine, TheMicrophonesSoundReachesTheConverterInMonoAtTheModelsRate) {
  OpenMicrophone();
  mic_.SetAgc(true);
  for (const bool through_the_canceller : {false, true}) {
    mic_.SetAecEnabled(through_the_canceller);
    for (int block = 0; block < 2; ++block) {
      EXPECT_TRUE(mic_.ProcessRawInSamples(Stereo(960, 0.25F)));
      const Samples out = Drain(mic_);
      ASSERT_EQ(out.size(), 320);
      EXPECT_NEAR(out[160], 0.25, 0.01);
    }
  }
  mic_.SetAgc(false);
  mic_.ProcessRawInSamples(Stereo(960, 0));
  EXPECT_EQ(gain_heard_, 4 * 320);
}

TEST_F(Engine, TheMicrophoneDropsItsSoundUntilItIsSetUp) {
  OpenMicrophone();
  mic_.Stop();
  EXPECT_TRUE(mic_.ProcessRawInSamples(Stereo(960, 0.25F)));
  Samples out(1, 7);
  EXPECT_FALSE(mic_.ProcessRawOutSamples(out));
  EXPECT_EQ(out[0], 0);
}

TEST_F(Engine, ConvertsWhileSynthesisIsOn) {
  speaker_.EnableSynthesis(true);
  speaker_.LoadModel(Model());
  speaker_.ProcessRawInSamples(Samples(320, 0.5F));
  Samples out(320);
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  while (!speaker_.ProcessRawOutSamples(out) && std::chrono::steady_clock::now() < deadline)
    std::this_thread::yield();
  EXPECT_THAT(out, Each(0.25F));
}

TEST_F(Engine, TheOriginalPassesWhileATranslationsSessionOpens) {
  Samples heard;
  RemoteSDKWrapper& servers = RemoteSDKWrapper::GetInstance();
  servers.SetAuthContextProvider([&] {
    std::thread([&] {
      speaker_.ProcessRawInSamples(Samples(960, 0.5F));
      heard = Drain(speaker_);
    }).join();
    return AuthContext{};
  });
  speaker_.EnableSynthesis(true);
  speaker_.LoadModel(Translation());
  EXPECT_EQ(heard, Samples(960, 0.5F));
  heard.clear();
  speaker_.RemoteSynthesis(Translation());
  EXPECT_EQ(heard, Samples(960, 0.5F));
  servers.SetAuthContextProvider(nullptr);
}

TEST_F(Engine, TheCancellerReadsTheReferenceOnlyWhileItIsEnabled) {
  const auto reference = std::make_shared<SpeakerReferenceBuffer>();
  mic_.SetSpeakerReferenceBuffer(reference);
  EXPECT_TRUE(mic_.SetAecAlgorithm(AecAlgorithm::AEC3));
  OpenMicrophone();
  reference->ring.Push(Samples(960));
  mic_.ProcessRawInSamples(Stereo(960, 0.25F));
  EXPECT_EQ(reference->ring.Size(), 960);
  mic_.SetAecEnabled(true);
  mic_.ProcessRawInSamples(Stereo(960, 0.25F));
  EXPECT_EQ(reference->ring.Size(), 0);
}

TEST_F(Engine, SpeechIntelligenceHearsEachDirectionAtTheModelsRate) {
  support::Received<std::string> said;
  QSIController controller(
      [&](const QSITranscriptEvent& turn) { said.Add(turn.direction + ": " + turn.text); }, nullptr, nullptr,
      nullptr);
  controller.Initialize(QsiRuntimeConfig(storage_.path(), std::nullopt)
                            .WithModelPaths(test::TestModel("call/STT1.0.ONNX.hdf5"),
                                            test::TestModel("call/PII1.0.ONNX.hdf5"), std::nullopt));
  controller.SetQSIContext("call-1");
  mic_.LoadModel(Model());
  mic_.AttachStreams({.input = std::make_unique<Source>(48000, 1)});
  mic_.CompleteMicAecSetup();
  speaker_.LoadModel(Model());
  const auto speak = [&](ConverterEngine& engine, const Samples& sound, std::size_t block) {
    engine.SetQSIController(&controller);
    for (std::size_t i = 0; i < sound.size(); i += block)
      engine.ProcessRawInSamples(std::span(sound).subspan(i, block));
    engine.SetQSIController(nullptr);
  };
  speak(mic_, test::Speech("hello hello", 48000), 960);
  speak(speaker_, test::Speech("thank you"), 320);
  controller.SetQSIContext("");
  ASSERT_TRUE(controller.WaitForDrain(std::chrono::seconds(60)));  // or the turns are held for context
  EXPECT_THAT(said.Await(2), UnorderedElementsAre("outbound: hello hello", "inbound: thank you"));
}

TEST_F(Engine, TheDeviceCallbacksNeitherAllocateNorLog) {
  OpenMicrophone();
  mic_.SetAecEnabled(true);
  mic_.EnableSynthesis(true);
  const Samples in = Stereo(960, 0.25F);
  Samples out(320);
  mic_.ProcessRawInSamples(in);
  const support::EngineLog log;
  const support::ThreadCost cost;
  for (int block = 0; block < 5; ++block) {
    mic_.ProcessRawInSamples(in);
    mic_.ProcessRawOutSamples(out);
  }
  EXPECT_EQ(cost.Allocations(), 0);
  mic_.UnloadModel();  // ends the one other thread that may log
  auto lines = Split(log.Text(), '\n');
  // On a busy machine the worker tells that the model was slow.
  std::erase_if(lines, [](const auto& line) { return line.starts_with("info: PerfMonitor"); });
  EXPECT_EQ(lines.at(0), "info: ConverterEngine::UnloadModel");
}

TEST_F(Engine, EachStageIsDumpedAsItIsThere) {
  OpenMicrophone();
  speaker_.StartSpeakerPassthrough("headset");
  AudioDumpManager& dumps = AudioDumpManager::GetInstance();
  dumps.Initialize(storage_.path(), true);
  dumps.StartAll();
  Samples out(320);
  for (ConverterEngine* engine : {&mic_, &speaker_}) {
    engine->ProcessRawInSamples(Stereo(960, 0.25F));
    engine->ProcessRawOutSamples(out);
  }
  dumps.Shutdown();

  std::map<std::string, std::size_t> lengths;
  for (const auto& file : std::filesystem::recursive_directory_iterator(storage_.path())) {
    if (file.is_regular_file())
      lengths[file.path().filename()] = WavHandler::ReadWavFile(file.path()).float_samples.size();
  }
  EXPECT_THAT(lengths, ElementsAre(Pair(StartsWith("mic_pre_inference_outgoing_16000Hz_1ch"), 320),
                                   Pair(StartsWith("mic_processed_outgoing_16000Hz_1ch"), 320),
                                   Pair(StartsWith("mic_unprocessed_outgoing_48000Hz_2ch"), 1920),
                                   Pair(StartsWith("spk_processed_incoming_48000Hz_1ch"), 320),
                                   Pair(StartsWith("spk_unprocessed_incoming_48000Hz_1ch"), 1920)));
}

// ThreadSanitizer is the judge.
TEST_F(Engine, ConvertersMayBeReplacedUnderRunningCallbacks) {
  std::atomic<int> blocks_in = 0, blocks_out = 0;
  const auto device = [](auto callback, std::atomic<int>& blocks) {
    return std::jthread([callback, &blocks](const std::stop_token& stop) {
      for (Samples block(320); !stop.stop_requested(); std::this_thread::yield()) {
        callback(block);
        blocks.fetch_add(1, std::memory_order_relaxed);
      }
    });
  };
  const std::jthread source = device([&](Samples& in) { speaker_.ProcessRawInSamples(in); }, blocks_in);
  const std::jthread sink = device([&](Samples& out) { speaker_.ProcessRawOutSamples(out); }, blocks_out);
  const auto let_both_run = [&] {
    for (std::atomic<int>* blocks : {&blocks_in, &blocks_out})
      for (const int before = *blocks; *blocks < before + 2;) std::this_thread::yield();
  };
  for (int round = 0; round < 4; ++round) {
    speaker_.EnableSynthesis(round % 2 == 0);
    speaker_.LoadModel(Model());
    let_both_run();
    speaker_.StartSpeakerPassthrough("headset");
    let_both_run();
    speaker_.StopSpeakerPassthrough();
    let_both_run();
    speaker_.UnloadModel();
  }
}

// ---- Control ---------------------------------------------------------------------------------------------

TEST_F(Engine, AFailedLoadLeavesSynthesisOff) {
  mic_.EnableSynthesis(true);
  EXPECT_THROW(mic_.LoadModel(Model("missing.hdf5")), nn::Exception);
  EXPECT_FALSE(mic_.IsSynthesisEnabled());

  ConverterEngine without_converters(true, "", "", nullptr);
  EXPECT_THAT([&] { without_converters.LoadModel(Translation()); },
              ThrowsMessage<AudioEngineException>(StrEq("Required inference processor not available")));
  EXPECT_EQ(without_converters.GetModelMetadata(test::TestModel("half.hdf5")), "{}");
  EXPECT_THAT(mic_.GetModelMetadata(test::TestModel("half.hdf5")), HasSubstr("BufferSizeMilliSeconds"));
}

TEST_F(Engine, TheProductChoosesTheConverter) {
  support::Received<PipelineState> states;
  mic_.SetCallbacks({.pipeline_state = [&](PipelineState state, DeviceType) { states.Add(state); }});
  mic_.Initialize("", "", 20, storage_.path());  // keeps the converters, and so their callbacks
  mic_.LoadModel(Translation());
  EXPECT_TRUE(states.AwaitValue(PipelineState::RUNNING));
  EXPECT_TRUE(mic_.UpdateLanguageConfig({.language_in = "en-US", .language_out = "fr-FR"}));

  mic_.EndRemoteSynthesis();
  EXPECT_TRUE(mic_.IsRemoteInference());
  EXPECT_FALSE(mic_.UpdateLanguageConfig({}));
  mic_.LoadModel(Model());
  EXPECT_FALSE(mic_.IsRemoteInference());

  mic_.RemoteSynthesis(Translation());
  EXPECT_TRUE(states.AwaitValue(PipelineState::RUNNING, 2));
  mic_.SetCallbacks({});
  EXPECT_NO_THROW(mic_.RemoteSynthesis(Model("missing.hdf5")));
}

TEST_F(Engine, DoesNotStartAndRefusesChangesUnlessItIsStopped) {
  mic_.UseInputDevice("first");
  EXPECT_FALSE(mic_.Start());
  EXPECT_TRUE(mic_.IsPipelineStopped());
  mic_.Pause();
  EXPECT_THAT([&] { mic_.UseInputDevice("second"); },
              ThrowsMessage<AudioEngineException>(StrEq("UseInputDevice- invoked when pipeline is running")));
  EXPECT_THROW(mic_.UseOutputDevice("second"), AudioEngineException);
  EXPECT_THROW(mic_.UnloadModel(), AudioEngineException);
  EXPECT_THROW(mic_.Start(), AudioEngineException);
  EXPECT_EQ(mic_.GetCurrentDevice(true), "first");
  mic_.Stop();
  EXPECT_NO_THROW(mic_.UseInputDevice("second"));
}

TEST_F(Engine, ReportsStreamErrorsOnlyWhileItRuns) {
  constexpr AudioStreamError kError = AudioStreamError::DeviceDisconnected;
  mic_.UseInputDevice("in");
  mic_.UseOutputDevice("out");
  mic_.OnStreamError(AudioElementType::RtAudioSource, kError, "stopped");
  mic_.Pause();
  mic_.OnStreamError(AudioElementType::RtAudioSource, kError, "paused");
  mic_.UnPause();
  mic_.OnStreamError(AudioElementType::RtAudioSource, kError, "source");
  mic_.OnStreamError(AudioElementType::RtAudioSink, kError, "sink");
  EXPECT_THAT(errors_, ElementsAre(FieldsAre(DeviceType::Microphone, kError, "in", "source"),
                                   FieldsAre(DeviceType::Speaker, kError, "out", "sink")));
}

TEST_F(Engine, OnlyAStoppedSpeakerWithADevicePassesSoundThrough) {
  const auto passes = [](ConverterEngine& engine) {
    engine.ProcessRawInSamples(Samples{0.5F});
    return Drain(engine) == Samples{0.5F};
  };
  mic_.CompleteMicAecSetup();
  mic_.StartSpeakerPassthrough("headset");
  EXPECT_FALSE(passes(mic_));
  speaker_.StartSpeakerPassthrough("");
  speaker_.Pause();
  speaker_.StartSpeakerPassthrough("headset");
  EXPECT_FALSE(passes(speaker_));

  speaker_.Stop();
  speaker_.EnableSynthesis(true);
  speaker_.StartSpeakerPassthrough("headset");
  EXPECT_TRUE(passes(speaker_));
  EXPECT_FALSE(speaker_.IsSynthesisEnabled());
  EXPECT_EQ(speaker_.GetCurrentDevice(false), "headset");
  speaker_.StopSpeakerPassthrough();
  EXPECT_FALSE(passes(speaker_));
}

}  // namespace
}  // namespace talvo
