// Constant sounds go in, so that every mixed sample is known in advance.
#include "samples/crossfade_mixer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

namespace talvo {
namespace {

using ::testing::Each;
using ::testing::FloatNear;

constexpr std::size_t kBlock = 160;  // 10 ms
constexpr float kHi = 0.5F, kLo = 0.2F, kLoGain = 0.5F, kDucking = 0.25F;

class CrossfadeMixerTest : public ::testing::Test {
 protected:
  static AudioCrossfadeMixerConfig Config() {
    AudioCrossfadeMixerConfig config;
    config.fade_in_ms = 20;
    config.fade_out_ms = 40;
    config.debounce_ms = 30;
    config.activity_threshold = 0.1F;
    config.lo_gain = kLoGain;
    config.ducking_level = kDucking;
    config.sample_rate = 16000;
    return config;
  }

  // One block later; the translation is missing when `hi` is absent.
  std::vector<float> Next(std::optional<float> hi) {
    if (hi) mixer_.PushStream1(std::vector(kBlock, *hi));
    mixer_.PushStream2(std::vector(kBlock, kLo));
    std::vector<float> out(kBlock);
    EXPECT_TRUE(mixer_.GetMixed(out));
    return out;
  }

  static auto Is(float sample) { return Each(FloatNear(sample, 1e-4F)); }

  AudioCrossfadeMixer mixer_{Config()};
};

constexpr float kVoiceAlone = kLoGain * kLo;
constexpr float kTranslationOverVoice = kHi + kDucking * kLoGain * kLo;

TEST_F(CrossfadeMixerTest, FadesTheTranslationInAndOutAgain) {
  for (int i = 0; i < 5; ++i) EXPECT_THAT(Next(std::nullopt), Is(kVoiceAlone));
  for (int i = 0; i < 2; ++i) Next(kHi);  // fades in
  EXPECT_THAT(Next(kHi), Is(kTranslationOverVoice));
  for (int i = 0; i < 2; ++i) EXPECT_THAT(Next(0.0F), Is(kDucking * kLoGain * kLo));  // a short pause
  for (int i = 0; i < 5; ++i) Next(0.0F);                                             // fades out
  EXPECT_THAT(Next(0.0F), Is(kVoiceAlone));
}

TEST_F(CrossfadeMixerTest, RepeatsTheTranslationsEndWhenItBreaksOff) {
  for (int i = 0; i < 10; ++i) Next(kHi);
  float last = kTranslationOverVoice;
  for (int i = 0; i < 4; ++i) {
    for (const float sample : Next(std::nullopt)) {
      EXPECT_LT(std::abs(sample - last), 0.05F);  // no click
      last = sample;
    }
  }
  EXPECT_THAT(Next(std::nullopt), Is(kVoiceAlone));
}

TEST_F(CrossfadeMixerTest, SkipsNothingOfThatEndAfterAQuietBlock) {
  for (const float hi : {0.2F, 0.3F, 0.4F, 0.5F}) Next(hi);
  Next(std::nullopt);  // repeats the first of them
  Next(0.0F);
  constexpr float kWeight = 0.25F;  // after three quarters of the fade
  const float voice = (kDucking + (1 - kDucking) * std::sqrt(1 - kWeight)) * kVoiceAlone;
  EXPECT_NEAR(Next(std::nullopt).back(), voice + std::sqrt(kWeight) * 0.3F, 1e-4);
}

TEST_F(CrossfadeMixerTest, WaitsForTheVoiceAlone) {
  mixer_.PushStream1(std::vector(kBlock, kHi));
  mixer_.PushStream2(std::vector(kBlock - 1, kLo));
  std::vector<float> out(kBlock, 9);
  EXPECT_FALSE(mixer_.GetMixed(out));
  EXPECT_THAT(out, Each(9));
  out.pop_back();
  EXPECT_TRUE(mixer_.GetMixed(out));
  EXPECT_FALSE(mixer_.PushStream2(std::vector<float>(40'000)));
}

TEST_F(CrossfadeMixerTest, TakesBlocksLongerThanItsFadesAndForgetsThemWithReset) {
  constexpr std::size_t kLong = 100 * kBlock;
  mixer_.PushStream1(std::vector(kLong, kHi));
  mixer_.PushStream2(std::vector(kLong, kLo));
  std::vector<float> out(kLong);
  ASSERT_TRUE(mixer_.GetMixed(out));
  EXPECT_NEAR(out.back(), kTranslationOverVoice, 1e-4);
  mixer_.Reset();
  EXPECT_THAT(Next(std::nullopt), Is(kVoiceAlone));
}

TEST(CrossfadeMixer, ClampsItsSettings) {
  AudioCrossfadeMixerConfig config;
  config.fade_in_ms = -5;
  config.fade_out_ms = 1'000'000'000;
  config.activity_threshold = 0.1F;
  config.lo_gain = 1;
  config.ducking_level = 1.5F;
  AudioCrossfadeMixer mixer(config);
  mixer.PushStream1(std::vector(kBlock, kHi));
  mixer.PushStream2(std::vector(kBlock, kLo));
  std::vector<float> out(kBlock);
  ASSERT_TRUE(mixer.GetMixed(out));
  EXPECT_THAT(out, Each(FloatNear(kHi + kLo, 1e-6F)));  // at once, and the voice as loud as ever
}

}  // namespace
}  // namespace talvo
