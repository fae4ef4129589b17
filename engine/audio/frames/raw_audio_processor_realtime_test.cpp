// Whole processors as a host sees them, fed in real time.
#include "audio/frames/raw_audio_processor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "audio/remote/remote_sdk_wrapper.h"
#include "models/test_models.h"
#include "ostrell/test_hooks.h"
#include "support/received.h"

namespace talvo {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FloatNear;
using ::testing::Pair;
using ::testing::UnorderedElementsAre;

// Runs whole processors on test models and on a remote SDK steered by hooks, and compares samples,
// usage, states and transcripts with what a host should get. Feed plays the host and keeps to real
// time, because models work beside the test and need that time. Sound repeats a run until enough
// frames came back, and the remote fixture sets up the shared wrapper and clears it again.
constexpr const char* kEndpoint = "sip.example.com";

// What came back for a frame: its samples, or the silence of an empty one.
struct Output {
  std::size_t frame_count;
  std::vector<float> samples;
};

// Pushes the same frame again and again, one for each frame's length of real time. `frame` is its value per
// channel.
std::vector<Output> Feed(IAudioProcessor& processor, std::uint32_t rate, std::size_t frame_count,
                         const std::vector<float>& frame, int frames) {
  std::vector<float> in;
  // Repeats the channel values once per moment, which makes interleaved sound: {0.2, 0.6} becomes
  // 0.2, 0.6, 0.2, 0.6.
  for (std::size_t i = 0; i < frame_count; ++i) in.insert(in.end(), frame.begin(), frame.end());
  std::vector<Output> outputs;
  auto next = std::chrono::steady_clock::now();
  for (int i = 0; i < frames; ++i) {
    // Waits for a point in time and not for a duration, so the time spent in ProcessFrame does not
    // add up over the frames.
    std::this_thread::sleep_until(next);
    // 960 frames at 48000 Hz give 20000 microseconds.
    next += std::chrono::microseconds(frame_count * 1'000'000 / rate);
    const AudioFrame out = processor.ProcessFrame({.samples = in.data(), .frame_count = frame_count});
    // An empty frame still points at silence as long as the input, and that is kept so that tests
    // can look at it.
    const std::size_t heard = out.frame_count == 0 ? frame_count : out.frame_count;
    // The samples are copied, because the processor's result lasts only until its next call.
    outputs.push_back({out.frame_count, {out.samples, out.samples + heard * frame.size()}});
  }
  return outputs;
}

AudioProcessorAttributes NoiseCancellation(std::uint32_t rate, std::uint16_t channels = 1) {
  return {.host = {
              .audio_attributes = {.sampling_rate = rate, .channels = channels, .cloud_inferencing = false}}};
}

std::unique_ptr<IAudioProcessor> MakeProcessor(const AudioProcessorAttributes& attributes,
                                               std::shared_ptr<StreamUsage> usage = nullptr,
                                               const std::string& models = "outbound") {
  InitParams params;
  params.storage_dir = "/tmp/";
  params.models_dir = test::TestModel(models);
  return std::make_unique<RawAudioProcessor>(params, attributes, std::move(usage));
}

// What a model makes of 60 frames of 20 ms, without those that come back empty. These are the first few, and
// more when a busy machine lets the model or the test wait for its turn, so there are some tries.
std::vector<Output> Sound(std::uint32_t rate, const std::string& models = "outbound") {
  // Ten of the 60 frames may come back empty before a run counts as too poor.
  constexpr std::size_t kEnough = 50;
  std::vector<Output> sound;
  // Each try makes a new processor and replaces the sound of the one before, so frames of
  // different runs are never mixed.
  for (int tries = 0; tries < 5 && sound.size() < kEnough; ++tries) {
    // A fiftieth of the rate is 20 ms: 320 samples at 16000 Hz, 960 at 48000.
    sound = Feed(*MakeProcessor(NoiseCancellation(rate), nullptr, models), rate, rate / 50, {0.8F}, 60);
    // The model can't have finished anything when the first frame asks, so that one is empty on
    // every run.
    EXPECT_EQ(sound.front().frame_count, 0U);
    for (const Output& output : sound) {
      if (output.frame_count > 0) continue;
      EXPECT_THAT(output.samples, Each(0));
    }
    // Done after the checks above, which need the empty frames.
    std::erase_if(sound, [](const Output& output) { return output.frame_count == 0; });
  }
  EXPECT_GE(sound.size(), kEnough);
  return sound;
}

TEST(RawAudioProcessor, ConvertsWithTheNewestModel) {
  for (const Output& output : Sound(16000)) {
    EXPECT_EQ(output.frame_count, 320U);
    // 0.8 went in, so 0.4 shows that the model changed the sound and did not just let it pass.
    EXPECT_THAT(output.samples, Each(0.4F));
  }
  // A frame without samples gets a default AudioFrame from the processor and never reaches the
  // engine, whose silence would have a pointer.
  EXPECT_EQ(MakeProcessor(NoiseCancellation(16000))->ProcessFrame({}).samples, nullptr);
}

TEST(RawAudioProcessor, ConvertsAtTheHostsRate) {
  std::vector<std::size_t> frame_counts;
  const std::vector<Output> sound = Sound(48000);
  for (const Output& output : sound) frame_counts.push_back(output.frame_count);
  std::vector<std::size_t> expected(sound.size(), 960);
  // The first full frame is 141 samples short of 960; the later ones are whole.
  expected.at(0) = 819;  // the resampler keeps the rest back
  EXPECT_EQ(frame_counts, expected);
  // Looks at the last frame, long after the resampler's start, and allows for its rounding.
  EXPECT_THAT(sound.back().samples, Each(FloatNear(0.4F, 1e-3F)));
}

TEST(RawAudioProcessor, TakesAModelOfTheOtherDirectionWhenItIsTheOnlyOne) {
  EXPECT_THAT(Sound(16000, "inbound").at(0).samples, Each(0.4F));
}

TEST(RawAudioProcessor, CantBeMadeWithoutAModel) {
  EXPECT_THROW(MakeProcessor(NoiseCancellation(16000), nullptr, "nowhere"), std::runtime_error);
  AudioProcessorAttributes local_translation = NoiseCancellation(16000);
  local_translation.model_type = ModelType::LanguageTranslation;
  // WhatToLoad accepts language translation without any file, so this refusal comes from a later
  // step of the constructor than the one above.
  EXPECT_THROW(MakeProcessor(local_translation), std::runtime_error);
}

TEST(RawAudioProcessor, CountsWhatItProcessed) {
  RawUsageTracker tracker;
  const std::vector<float> frame(441);
  // The processor is a temporary and is destroyed at the end of this statement, which is why the
  // report below finds the stream ended.
  MakeProcessor(NoiseCancellation(44100), tracker.RegisterStream("stream", "", ""))
      ->ProcessFrame({.samples = frame.data(), .frame_count = frame.size()});
  const std::vector<RawUsageStreamEntry> report = tracker.Snapshot();
  ASSERT_EQ(report.size(), 1U);
  EXPECT_EQ(RawModelCode(report[0].model_type), "nc");
  // 441 samples at 44100 Hz last 10 ms. The frame counts although a first frame brings no sound
  // back.
  EXPECT_EQ(report[0].duration_us, 10'000U);
  EXPECT_TRUE(report[0].ended);
  // The stream has ended, so purging leaves the tracker empty.
  tracker.PurgeEnded();
  EXPECT_TRUE(tracker.Snapshot().empty());
}

// ---- On the servers --------------------------------------------------------------------------------------

class RemoteRawAudioProcessor : public ::testing::Test {
 protected:
  // The wrapper is one object for the whole process, so what is set here would reach later tests
  // if the destructor did not take it back.
  RemoteRawAudioProcessor() { wrapper_.UpdateRemoteInferencingSettings({.nc = {{kEndpoint}}}); }
  ~RemoteRawAudioProcessor() override {
    wrapper_.Cleanup();
    wrapper_.UpdateRemoteInferencingSettings({});
  }

  AudioProcessorAttributes Attributes(std::uint32_t rate, std::uint16_t channels) {
    AudioProcessorAttributes attributes = NoiseCancellation(rate, channels);
    AudioAttributes& audio = attributes.host.audio_attributes;
    audio.model_name = "nc_key";
    audio.cloud_inferencing = true;
    // Refers to the fixture, which outlives the processors: those are locals of the test bodies.
    audio.audio_pipeline_state_notify = [this](PipelineState&& state) { states_.Add(state); };
    return attributes;
  }

  RemoteSDKWrapper& wrapper_ = RemoteSDKWrapper::GetInstance();
  support::Received<PipelineState> states_;
};

TEST_F(RemoteRawAudioProcessor, ConvertsAndCountsWhileItIsConnected) {
  RawUsageTracker tracker;
  const auto processor = MakeProcessor(Attributes(48000, 2), tracker.RegisterStream("stream", "", ""));
  // Waits for RUNNING, since frames fed earlier would not be counted and would spoil the sum at
  // the end.
  EXPECT_THAT(states_.Await(2), ElementsAre(PipelineState::TRYING, PipelineState::RUNNING));
  for (const Output& output : Feed(*processor, 48000, 960, {0.2F, 0.6F}, 3)) {
    EXPECT_EQ(output.frame_count, 960U);
    // The channels mix to 0.4, the mean of 0.2 and 0.6, and the conversion halves that to 0.2 on
    // both.
    EXPECT_THAT(output.samples, Each(0.2F));
  }
  remote::test::ReportState(remote::ProcessorState::Connecting);
  // The engine stores a state before it notifies the host, so once the third one has arrived the
  // next frame can't be counted as RUNNING.
  states_.Await(3);
  // The mean of the two channels comes back unhalved, so the sound passed through without
  // conversion.
  EXPECT_THAT(Feed(*processor, 48000, 960, {0.2F, 0.6F}, 1).back().samples, Each(0.4F));
  // Three frames of 20 ms make 60000 microseconds; the fourth, fed while connecting, is left out.
  EXPECT_EQ(tracker.Snapshot().at(0).duration_us, 3 * 20'000U);
}

TEST_F(RemoteRawAudioProcessor, PassesSoundThroughWhenTheServersRefuse) {
  // Has to come before the processor, whose constructor already opens the session.
  remote::test::RefuseNextSession();
  const auto processor = MakeProcessor(Attributes(16000, 1));
  EXPECT_THAT(states_.Await(1), ElementsAre(PipelineState::NOT_RUNNING));
  EXPECT_THAT(Feed(*processor, 16000, 160, {0.8F}, 1).back().samples, Each(0.8F));
}

TEST_F(RemoteRawAudioProcessor, Translates) {
  wrapper_.UpdateLtParams({.glossary_list = {"foo", "bar"}, .hide_output_text_boundary = false});
  // Declared before the processor, so it is destroyed after it and the callback has somewhere to
  // put its text until then.
  support::Received<TextFrame> transcripts;
  // Has no model name, which language translation does not need.
  const AudioProcessorAttributes attributes{
      .host = {.audio_attributes = {.sampling_rate = 16000},
               .lt_config =
                   LanguageTranslationConfig{.language_in = "en-US",
                                             .language_out = "es-ES",
                                             .callback = [&](TextFrame&& text) { transcripts.Add(text); }}},
      .model_type = ModelType::LanguageTranslation};
  auto processor = MakeProcessor(attributes);
  const remote::LanguageConfig languages = remote::test::LastAudioParams().language.value();
  EXPECT_EQ(languages.language_in + languages.language_out, "en-USes-ES");
  EXPECT_THAT(
      languages.params,
      UnorderedElementsAre(Pair("direction", "inbound"), Pair("display_translation_latency", "false"),
                           Pair("glossary_list", "Zm9v,YmFy"), Pair("is_lt_data_sharing_enabled", "false")));

  // This message and the next give no frame: one is no JSON, the other has no object under its
  // type.
  remote::test::ReportTranscript("not JSON");
  remote::test::ReportTranscript(R"({"type": "translation"})");
  // The empty second segment takes defaults and still counts, so two segments are expected. The
  // string under "partial" is no list and reads as an empty one.
  remote::test::ReportTranscript(
      R"({"type": "translation", "translation": {"utterance_idx": 3, "lang": "es-ES",
      "complete": [{"word": "hola", "probability": 0.5}, {}], "partial": "none"}})");
  remote::test::ReportTranscript(
      R"({"type": "transcription", "transcription": {"partial": [{"word": "hello"}]}})");
  // The refused messages were reported first, so if either had made a frame, it would stand where
  // the translation is expected.
  const std::vector<TextFrame> texts = transcripts.Await(2);
  ASSERT_EQ(texts.size(), 2U);
  EXPECT_EQ(texts[0].type_, TranscriptType::TRANSLATION);
  const TranscriptData& data = texts[0].transcript_data_;
  EXPECT_EQ(data.utterance_idx, 3);
  EXPECT_EQ(data.language_code_, "es-ES");
  ASSERT_EQ(data.complete.size(), 2U);
  EXPECT_EQ(data.complete[0].text, "hola");
  EXPECT_EQ(data.complete[0].probability, 0.5);
  EXPECT_TRUE(data.partial.empty());
  EXPECT_EQ(texts[1].type_, TranscriptType::TRANSCRIPTION);
  // This message has neither "complete" nor a probability, and its words arrive all the same.
  EXPECT_EQ(texts[1].transcript_data_.partial.at(0).text, "hello");
}

}  // namespace
}  // namespace talvo
