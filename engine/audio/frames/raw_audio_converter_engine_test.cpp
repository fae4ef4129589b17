// The way of a frame, with a converter that changes nothing and so needs no real time.
#include "audio/frames/raw_audio_converter_engine.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <thread>

#include "audio/converter/passthrough_converter.h"
#include "support/engine_log.h"
#include "support/event.h"
#include "support/thread_cost.h"

namespace talvo {
namespace {

// Builds engines around converters made by the tests, and checks what a host gets back. A tone
// through an unchanging converter shows clicks, gaps and drift; a throwing one shows refusals,
// silence and logging; a holding one shows that destruction waits for a frame. MakeEngine hands
// the converter over to the engine, so a test that wants to steer it keeps a reference from
// before.
constexpr int kModelRate = 16000;

// With a converter that changes nothing, if the test has none of its own. Neither loads anything, so any
// product will do.
std::unique_ptr<RawAudioConverterEngine> MakeEngine(
    std::uint32_t rate, std::uint16_t channels, std::unique_ptr<IVoiceConverterBase> converter = nullptr) {
  if (!converter) converter = std::make_unique<PassthroughVoiceConverter>(kModelRate, kModelRate);
  // The model name is there because WhatToLoad throws for a remote product without one.
  const AudioProcessorAttributes attributes{
      .host = {.audio_attributes = {.sampling_rate = rate, .channels = channels, .model_name = "any"}}};
  // Captures by reference, since std::function needs a callable that can be copied and a captured
  // unique_ptr can't be. The converter is moved out, so the factory can serve one call.
  return std::make_unique<RawAudioConverterEngine>(InitParams{}, attributes,
                                                   [&](auto&&...) { return std::move(converter); });
}

// A tone that begins where the last frame ended.
class Tone {
 public:
  // The step is the angle per sample of a 300 Hz sine: at 48000 Hz about 0.039.
  Tone(std::uint32_t rate, std::size_t channels)
      : step_(2 * std::numbers::pi * 300 / rate), channels_(channels) {}

  AudioFrame Next(std::size_t frame_count) {
    samples_.resize(frame_count * channels_);
    for (std::size_t i = 0; i < samples_.size(); ++i) {
      // The division gives the channels of one moment the same time and so the same value, which
      // lets the test compare them. With two channels, samples 4 and 5 both belong to time 2.
      const std::size_t time = position_ + i / channels_;
      samples_[i] = static_cast<float>(std::sin(step_ * static_cast<double>(time)));
    }
    position_ += frame_count;
    // Points into samples_, so the frame lasts until the next call.
    return {.samples = samples_.data(), .frame_count = frame_count};
  }
  // More than two neighbours in the tone ever differ by.
  float LargestStep() const { return static_cast<float>(step_) * 1.3F; }

 private:
  const double step_;
  const std::size_t channels_;
  std::size_t position_ = 0;
  std::vector<float> samples_;
};

TEST(RawAudioConverterEngine, GivesSoundBackWithoutClicksGapsOrDrift) {
  struct {
    std::uint32_t rate;
    std::uint16_t channels;
    std::vector<std::size_t> frame_counts;
  } const cases[] = {{8000, 1, {80}},           {16000, 1, {160}}, {22050, 2, {441}},
                     {44100, 2, {441}},         {44100, 1, {512}}, {48000, 2, {1024}},
                     {48000, 1, {480}},         {96000, 2, {960}}, {11025, 1, {1, 700, 33}},
                     {48000, 2, {17, 2000, 1}}, {16000, 2, {1}}};
  for (const auto& [rate, channels, frame_counts] : cases) {
    SCOPED_TRACE(fmt::format("{} Hz, {} channels, frames of {}", rate, channels, frame_counts.front()));
    const auto engine = MakeEngine(rate, channels);
    Tone tone(rate, channels);
    std::size_t under_way = 0, under_way_at_first = 0, clicks = 0;
    // The tone begins with the sine of 0, so neither its first sample nor silence before it counts
    // as a click.
    float last = 0;
    // Runs through the list of frame lengths 500 times; 80 frames at 8000 Hz make 5 seconds of
    // sound.
    for (std::size_t i = 0; i < 500 * frame_counts.size(); ++i) {
      const std::size_t frame_count = frame_counts[i % frame_counts.size()];
      const AudioFrame frame = engine->ProcessFrame(tone.Next(frame_count));
      // What went in less what came out is what the engine still holds. When more comes out than
      // went in, the unsigned difference wraps, but the sum stays right.
      under_way += frame_count - frame.frame_count;
      for (std::size_t k = 0; k < frame.frame_count; ++k) {
        const float* const sample = frame.samples + k * channels;
        // A gap or a repeated piece makes a jump larger than the tone's own steps. The second
        // condition compares the last channel with the first, and for mono compares a sample with
        // itself.
        if (std::abs(*sample - last) > tone.LargestStep() || sample[channels - 1] != *sample) ++clicks;
        last = *sample;
      }
      // Remembered after the first 20 rounds, when the empty frames of the beginning are over, as
      // those would look like drift.
      if (i == 20 * frame_counts.size()) under_way_at_first = under_way;
    }
    EXPECT_EQ(clicks, 0U);
    // A delay that grows or shrinks means that sound is gained or lost. Eight samples per channel
    // leave room for the resampler's uneven portions.
    EXPECT_NEAR(static_cast<double>(under_way), static_cast<double>(under_way_at_first), 8);
  }
}

TEST(RawAudioConverterEngine, NeitherAllocatesNorWaits) {
  const auto engine = MakeEngine(44100, 2);
  Tone tone(44100, 2);
  // Lets the buffers grow to their lasting size before the counting starts.
  for (int i = 0; i < 100; ++i) engine->ProcessFrame(tone.Next(441));
  const support::ThreadCost cost;
  for (int i = 0; i < 1000; ++i) engine->ProcessFrame(tone.Next(441));
  EXPECT_EQ(cost.Allocations(), 0);
  EXPECT_EQ(cost.Waits(), 0);
}

TEST(RawAudioConverterEngine, TakesTheModelsRateWhenTheHostNamesNone) {
  EXPECT_EQ(MakeEngine(0, 1)->GetFrameRate(), kModelRate);
}

// Has the rates that the test wants, and throws where the test wants.
struct FaultyConverter final : IVoiceConverterBase {
  FaultyConverter(int in_rate, int out_rate) : in_rate(in_rate), out_rate(out_rate) {}
  void LoadUnifiedModel(const ModelLoadConfig&) override {}
  void UnloadModel() override {}
  void ProcessSamples(bool, std::span<const float>) override {
    if (input_fails) throw std::runtime_error("deaf");
  }
  // Throws on every call, so this converter suits tests where no sound should come out.
  bool GetProcessedSamples(bool, std::span<float>) override { throw std::runtime_error("mute"); }
  int GetInputFrequency() override { return in_rate; }
  int GetOutputFrequency() override { return out_rate; }
  InferenceType GetConverterType() const override { return InferenceType::Local; }

  const int in_rate, out_rate;
  bool input_fails = false;
};

TEST(RawAudioConverterEngine, CantBeMadeWithAConverterWithoutRates) {
  const support::EngineLog log;
  // From 8000 to 16000 the way in is fine, so the check of the way out is the one that refuses.
  EXPECT_THROW(MakeEngine(8000, 1, std::make_unique<FaultyConverter>(kModelRate, 0)), std::runtime_error);
  // The constructor logs its attributes first, so just the end of the text is compared.
  EXPECT_THAT(log.Text(),
              testing::EndsWith("error: RawAudioConverterEngine: Invalid NNF output frequency\n"));
  EXPECT_THROW(MakeEngine(8000, 1, std::make_unique<FaultyConverter>(0, kModelRate)), std::runtime_error);
  EXPECT_THAT(log.Text(), testing::EndsWith("error: RawAudioConverterEngine: Invalid NNF input frequency\n"));
}

TEST(RawAudioConverterEngine, GivesSilenceForWhatAConverterThrowsAndLogsEachSideOnce) {
  auto owned = std::make_unique<FaultyConverter>(kModelRate, kModelRate);
  // Taken before the move; it stays valid because the engine owns the same object until the end of
  // the test.
  FaultyConverter& converter = *owned;
  const auto engine = MakeEngine(kModelRate, 1, std::move(owned));
  // Begins after the engine is made, so the constructor's lines are not in the text compared at
  // the end.
  const support::EngineLog log;
  Tone tone(kModelRate, 1);
  // The first two frames fail on the way in and never reach the output side. The last two get
  // through the input and fail on the way out. Four failures thus leave two lines.
  for (const bool input_fails : {true, true, false, false}) {
    converter.input_fails = input_fails;
    const AudioFrame frame = engine->ProcessFrame(tone.Next(160));
    EXPECT_EQ(frame.frame_count, 0U);
    // Reads 160 samples although frame_count is 0, since the silence is as long as the frame that
    // went in.
    EXPECT_THAT(std::vector(frame.samples, frame.samples + 160), testing::Each(0));
  }
  EXPECT_EQ(log.Text(),
            "error: RawAudioConverterEngine::ProcessRawInSamples deaf\n"
            "error: RawAudioConverterEngine::ProcessRawOutSamples mute\n");
}

// Holds a frame until the test lets it go.
struct HoldingConverter final : IVoiceConverterBase {
  // Runs when the engine's members are destroyed, so it fails if the engine went while
  // ProcessSamples was still waiting.
  ~HoldingConverter() override { EXPECT_TRUE(done); }
  void LoadUnifiedModel(const ModelLoadConfig&) override {}
  void UnloadModel() override {}
  void ProcessSamples(bool, std::span<const float>) override {
    // Tells the test that the frame is inside the converter, and so that the engine's mutex is
    // held.
    held.set();
    done = go_on.wait();
  }
  bool GetProcessedSamples(bool, std::span<float>) override { return false; }
  int GetInputFrequency() override { return kModelRate; }
  int GetOutputFrequency() override { return kModelRate; }
  InferenceType GetConverterType() const override { return InferenceType::Local; }

  support::Event held, go_on;
  std::atomic<bool> done = false;
};

TEST(RawAudioConverterEngine, FinishesAFrameBeforeItEnds) {
  auto owned = std::make_unique<HoldingConverter>();
  HoldingConverter& converter = *owned;
  auto engine = MakeEngine(kModelRate, 1, std::move(owned));
  // Refers to the engine itself and not to the unique_ptr, which the main thread resets while this
  // thread runs.
  std::thread host([&engine = *engine] {
    const std::vector<float> frame(160);
    engine.ProcessFrame({frame.data(), frame.size()});
  });
  // Without this wait the engine could be gone before the host's thread had begun its frame.
  EXPECT_TRUE(converter.held.wait());
  // Needs a thread of its own, because the main thread is about to block in the destructor until
  // the frame is let go.
  std::thread other([&] { converter.go_on.set(); });
  engine.reset();
  host.join();
  other.join();
}

}  // namespace
}  // namespace talvo
