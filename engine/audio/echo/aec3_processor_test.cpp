// The real canceller, on noise and on speech.
#include "audio/echo/aec3_processor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>

#include "audio/echo/aec_integration.h"
#include "models/noisy_speech.h"
#include "support/engine_log.h"

namespace talvo {
namespace {

using Samples = std::vector<float>;
using ::testing::HasSubstr;

constexpr std::size_t kSecond = AecIntegration::kAecRate;
// This is 10 ms, one frame of the canceller, so blocks of this size come back without delay.
constexpr std::size_t kBlock = kSecond / 100;

Samples Noise(std::size_t length) {
  // The seed is fixed, so two calls give the same noise. The last test relies on that when it
  // makes the noise again to compare.
  std::mt19937 random(1);
  std::normal_distribution<float> normal(0, 0.09F);
  Samples noise(length);
  for (float& sample : noise) sample = normal(random);
  return noise;
}

// Sentences and pauses, over and over.
Samples Speech(std::size_t length) {
  static const Samples spoken = test::NoisySpeech(test::Noise::White, 30).speech;
  RateConverter converter(16000, kSecond);
  const std::span<const float> once = converter.Convert(spoken);
  Samples speech(length);
  for (std::size_t i = 0; i < length; ++i) speech[i] = once[i % once.size()];
  return speech;
}

Samples Echo(const Samples& played, std::size_t delay) {
  Samples echo(played.size());
  // The first `delay` samples stay silent. A factor of 0.3 makes the echo about 10.5 dB quieter
  // than what was played.
  for (std::size_t i = delay; i < echo.size(); ++i) echo[i] = 0.3F * played[i - delay];
  return echo;
}

// By how many decibels the last `length` samples have become quieter.
double Loss(std::span<const float> before, std::span<const float> after, std::size_t length) {
  const auto energy = [&](std::span<const float> sound) {
    const std::span<const float> last = sound.last(length);
    // The tiny start value keeps the ratio and its logarithm finite when a sound is all zeros.
    return std::inner_product(last.begin(), last.end(), last.begin(), 1e-12);
  };
  // A quarter of the energy is a loss of about 6 dB; a sound that has become louder gives a
  // negative number.
  return 10 * std::log10(energy(before) / energy(after));
}

struct Call {
  Call() {
    aec.SetSpeakerReferenceBuffer(reference);
    EXPECT_TRUE(aec.SetAlgorithm(AecAlgorithm::AEC3));
  }

  // `captured` is a copy, so the caller can compare the result with its own. Its length must be a
  // multiple of kBlock, and `played` must be at least as long.
  Samples Cancel(const Samples& played, Samples captured) {
    for (std::size_t i = 0; i < captured.size(); i += kBlock) {
      reference->ring.Push(std::span(played).subspan(i, kBlock));
      const std::span<float> block = std::span(captured).subspan(i, kBlock);
      aec.Process(block, block);
    }
    return captured;
  }

  const std::shared_ptr<SpeakerReferenceBuffer> reference = std::make_shared<SpeakerReferenceBuffer>();
  AecIntegration aec;
};

TEST(Aec3, CancelsTheEchoOfNoiseWithoutAWordOnStandardError) {
  const Samples played = Noise(2000 * kBlock);
  const Samples echo = Echo(played, 3 * kBlock);
  // The capture begins before the canceller is made, so that what the library writes while it is
  // being built would show too.
  testing::internal::CaptureStderr();
  // Of 20 seconds only the last 5 count, which leaves the canceller 15 to learn the echo.
  const double loss = Loss(echo, Call().Cancel(played, echo), 500 * kBlock);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_GE(loss, 6);
}

TEST(Aec3, CancelsTheEchoOfSpeechAndSparesTheAgent) {
  const Samples played = Speech(20 * kSecond);
  const Samples agent = Speech(6 * kSecond);
  for (const std::size_t delay_ms : {30, 120, 300}) {
    Call call;
    const Samples echo = Echo(played, delay_ms * kSecond / 1000);
    const double echo_loss = Loss(echo, call.Cancel(played, echo), 10 * kSecond);
    // The same canceller goes on, with what it has learned from the echo. The speaker's silence is
    // pushed as zeros: with an empty reference, Process would soon pass the voice by the canceller
    // and the test would prove nothing.
    const double voice_loss = Loss(agent, call.Cancel(Samples(agent.size()), agent), agent.size());
    EXPECT_GE(echo_loss, 20) << delay_ms;
    EXPECT_LT(std::abs(voice_loss), 3) << delay_ms;
  }
}

// The devices have threads and blocks of their own.
TEST(Aec3, CancelsInWhateverTurnsTheDevicesCome) {
  const Samples played = Speech(20 * kSecond);
  const Samples echo = Echo(played, 6 * kBlock);
  // In the second case block 7 finds the ring empty and is cancelled against silence. Block 8
  // brings two blocks, and the one left over covers the later delays. In the last case the counts
  // are 0, 2, 2, 4, so only the very first block finds nothing.
  const struct {
    const char* turns;
    std::size_t (*played_before)(std::size_t block);  // how many blocks, when the microphone's comes
  } cases[] = {{"one by one", [](std::size_t block) { return block + 1; }},
               {"one in twenty late", [](std::size_t block) { return block + (block % 20 == 7 ? 0 : 1); }},
               {"speaker's twice as long", [](std::size_t block) { return block / 2 * 2 + 2; }},
               {"speaker's twice as long, and late", [](std::size_t block) { return (block + 1) / 2 * 2; }}};
  for (const auto& [turns, played_before] : cases) {
    Call call;
    Samples cleaned = echo;
    std::size_t pushed = 0;
    for (std::size_t block = 0; block < cleaned.size() / kBlock; ++block) {
      // This pushes no block, one or two, until the speaker is as far as the case says. With 2000
      // blocks no case asks for more than `played` has.
      for (; pushed < played_before(block); ++pushed)
        call.reference->ring.Push(std::span(played).subspan(pushed * kBlock, kBlock));
      const std::span<float> captured = std::span(cleaned).subspan(block * kBlock, kBlock);
      call.aec.Process(captured, captured);
    }
    EXPECT_GE(Loss(echo, cleaned, 10 * kSecond), 25) << turns;
  }
}

TEST(Aec3, LetsAVoiceThroughAtEveryRateAndLevel) {
  // At 16 kHz the sound is a single band and isn't split; the other two rates go through splitting
  // and merging.
  for (const auto& [rate, level] : {std::pair{16000, AecLevel::Aggressive},
                                    {32000, AecLevel::Balanced},
                                    {48000, AecLevel::Conversational}}) {
    Samples voice(rate);
    for (int i = 0; i < rate; ++i)
      voice[i] = 0.2F * std::sin(3000.0F * static_cast<float>(i) / static_cast<float>(rate));
    Samples cleaned = voice, linear(rate);
    Aec3Processor processor(rate, 1, level);
    // A step of 20 ms is two whole frames, 640 samples at 32 kHz, so each call fills its part of
    // `cleaned` and `linear` completely.
    for (int i = 0; i < rate; i += rate / 50) {
      processor.AnalyzeRender(Samples(rate / 50));
      processor.ProcessCaptureWithLinear(std::span(cleaned).subspan(i, rate / 50),
                                         std::span(linear).subspan(i, rate / 50));
    }
    // Equal samples would mean that the canceller had not run, and the two checks below would then
    // say nothing about `cleaned`.
    EXPECT_NE(cleaned, voice) << rate;
    EXPECT_NEAR(Loss(voice, cleaned, rate / 2), 0, 1) << rate;
    EXPECT_NEAR(Loss(voice, linear, rate / 2), 0, 1) << rate;
  }
}

TEST(Aec3, ShortBlocksComeOutLikeWholeFramesButLater) {
  const Samples sound = Noise(20 * kBlock);
  const auto process = [&](std::size_t block) {
    // Each run needs a processor of its own, because the canceller's state would carry over from
    // one run to the next.
    Aec3Processor processor(kSecond, 1, AecLevel::Conversational);
    Samples out = sound;
    for (std::size_t i = 0; i < out.size(); i += block) {
      processor.AnalyzeRender(Samples(block));
      processor.ProcessCapture(std::span(out).subspan(i, block));
    }
    return out;
  };
  Samples expected(sound.begin(), sound.begin() + 320);  // nothing is ready for the first two blocks
  // Three blocks of 160 make one frame, so both runs give the library the same frames. The output
  // is therefore the same, only 320 samples later, and its last 320 fall off the end.
  std::ranges::copy(process(kBlock), std::back_inserter(expected));
  expected.resize(sound.size());
  EXPECT_EQ(process(160), expected);
}

TEST(Aec3, AnotherRateOrChannelCountChangesNothing) {
  for (const auto& [rate, channels] : {std::pair{8000, 1}, {44100, 1}, {48000, 2}}) {
    Aec3Processor processor(rate, channels, AecLevel::Balanced);
    Samples samples = Noise(kSecond);
    // Without frames_ both calls return at once, so the samples must come out exactly as they went
    // in.
    processor.AnalyzeRender(samples);
    processor.ProcessCapture(samples);
    EXPECT_FALSE(processor.IsValid());
    EXPECT_EQ(samples, Noise(kSecond));
  }
  const support::EngineLog log;
  EXPECT_EQ(CreateAecProcessor(AecAlgorithm::AEC3, 44100, 1, AecLevel::Balanced), nullptr);
  EXPECT_THAT(log.Text(), HasSubstr("algorithm AEC3 does not support 44100Hz"));
}

}  // namespace
}  // namespace talvo
