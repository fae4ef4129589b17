// The closed loop: the volume that the processor sets scales the next block.
#include "audio/gain/talvo_agc_processor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "audio/gain/levels.h"
#include "common/strings.h"
#include "support/engine_log.h"

namespace talvo {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::FloatEq;
using ::testing::HasSubstr;
using ::testing::Lt;

// Feeds square waves to the processor and checks where the volume ends up, first for single
// windows, then over long runs, and finally for timing and logging. Microphone owns the volume,
// and Knob refers to it, so each decision changes how loud the following blocks are. The last test
// checks the level functions by themselves.
constexpr std::size_t kBlock = 480;  // 10 ms; six make a window

struct Knob final : VolumeController {
  explicit Knob(float& volume) : VolumeController("headset"), volume(volume) {}
  float getVolume() override { return volume; }
  void setVolume(float value) override { volume = value; }
  bool isValid() const override { return true; }
  void setMute(bool) override {}

  float& volume;
};

struct Microphone {
  // A square wave of this amplitude before the volume; with `click`, one sample of each block has that one.
  void Speak(float amplitude, int blocks, float click = 0) {
    for (int i = 0; i < blocks; ++i) {
      std::vector<float> block(kBlock);
      // All samples have the same magnitude, so RMS and peak are equal unless a click sets them
      // apart.
      for (std::size_t j = 0; j < kBlock; ++j) block[j] = (j % 2 ? amplitude : -amplitude) * volume;
      if (click > 0) block[0] = click * volume;
      agc.ProcessAudio(block);
    }
  }

  // Must stay declared before agc, whose constructor already reads it through the Knob.
  float volume;
  TalvoAGCProcessor agc{"headset", 48000, 1, std::make_unique<Knob>(volume)};
};

TEST(GainControl, MakesOneDecisionForEachWindow) {
  const struct {
    const char* what;
    float volume, dbfs, click, volume_after;
  } cases[] = {
      {"too low a volume, also in silence", 0.2F, -100, 0, 0.25F},
      {"silence", 0.6F, -56, 0, 0.6F},
      {"quiet speech", 0.6F, -65, 0.01F, 0.607F},
      {"soft speech", 0.6F, -26, 0, 0.6035F},
      {"soft speech with peaks near the limit", 0.6F, -40, 0.75F, 0.6F},
      {"soft speech at the highest volume", 0.9F, -30, 0, 0.9F},
      {"speech that is loud enough", 0.6F, -24, 0, 0.6F},
      {"just below the limit", 0.5F, -5.1F, 0, 0.5F},
      {"above it", 0.5F, -4.9F, 0, 0.48F},
      {"peaks above it", 0.6F, -40, 1, 0.58F},
      {"below the limit of a sensitive headset", 0.3F, -9.1F, 0, 0.3F},
      {"above it", 0.49F, -8.9F, 0, 0.47F},
      {"below the limit of the most sensitive", 0.29F, -13.1F, 0, 0.29F},
      {"above it", 0.29F, -12.9F, 0, 0.27F},
  };
  for (const auto& [what, volume, dbfs, click, volume_after] : cases) {
    Microphone microphone{volume};
    // Speak multiplies by the volume, so dividing here makes the window arrive at exactly the
    // level in the table. The click isn't divided: 0.75 at a volume of 0.6 arrives as 0.45, about
    // -6.9 dBFS.
    const float amplitude = std::pow(10.0F, dbfs / 20) / volume;
    microphone.Speak(amplitude, 5, click);
    // Five blocks don't fill a window, so the volume must be untouched, bit for bit; the sixth
    // brings the decision.
    EXPECT_EQ(microphone.volume, volume) << what;
    microphone.Speak(amplitude, 1, click);
    EXPECT_NEAR(microphone.volume, volume_after, 1e-5) << what;
  }
}

TEST(GainControl, SettlesBetweenItsBounds) {
  const auto settled = [](float volume, float amplitude) {
    Microphone microphone{volume};
    microphone.Speak(amplitude, 3000);
    return microphone.volume;
  };
  EXPECT_FLOAT_EQ(settled(1, 4), 0.25F);
  // The longest way of the four: 0.55 in steps of 0.0035 takes 158 rises, one in every 18 blocks.
  // The last comes at about block 2830, so far fewer than 3000 blocks would not do.
  EXPECT_FLOAT_EQ(settled(0.3F, 0.02F), 0.85F);
  EXPECT_NEAR(settled(1, 0.7F), 0.7, 0.001);     // it falls until the mean of ten windows is below -5 dB
  EXPECT_NEAR(settled(0.3F, 0.1F), 0.57, 0.01);  // a little above -25 dB
}

TEST(GainControl, WaitsTenBlocksBeforeItRisesAgainButFallsAtOnce) {
  Microphone microphone{0.6F};
  microphone.Speak(0.02F, 12);
  EXPECT_NEAR(microphone.volume, 0.6035, 1e-5);
  // Block 12 found the cooldown still at 4. It has run out by block 18, which brings the second
  // rise.
  microphone.Speak(0.02F, 6);
  EXPECT_NEAR(microphone.volume, 0.607, 1e-5);
  // The rise in block 18 has started a new cooldown, yet the very next window turns the volume
  // down by 0.02.
  microphone.Speak(2, 6);
  EXPECT_NEAR(microphone.volume, 0.587, 1e-5);
}

TEST(GainControl, DoesNotFloodTheLogWhenTheVolumeCannotBeTurned) {
  const auto agc = CreateAGCProcessor("headset", 48000, 1);
  const support::EngineLog log;
  for (int i = 0; i < 600; ++i) agc->ProcessAudio(std::vector<float>(kBlock, 1));
  // One line for the hundred windows, and another if this machine took two seconds for them.
  EXPECT_THAT(Split(log.Text(), '\n'), Contains(HasSubstr("CLIPPING LIMIT HIT")).Times(Lt(10)));
}

TEST(Levels, AreMeasuredAfterASoftLimit) {
  std::vector<float> samples{0.5F, 1, -1, -3};
  SoftLimiter(samples, 0.95F, 10);
  // 1 exceeds the threshold by 0.05, of which a tenth remains; -3 would still be at -1.155 and is
  // clamped.
  EXPECT_THAT(samples, ElementsAre(0.5F, FloatEq(0.955F), FloatEq(-0.955F), -1));
  EXPECT_NEAR(calculateRMSdBFS(std::vector{-0.5F, 0.0F}), -9.03, 0.01);
  EXPECT_NEAR(calculatePeakdBFS(std::vector{-0.5F, 0.0F}), -6.02, 0.01);
  EXPECT_EQ(calculateRMSdBFS({}), -70);
  // 1e-6 would be -120 dBFS, and is raised to the floor.
  EXPECT_EQ(calculatePeakdBFS(std::vector{1e-6F}), -70);
}

}  // namespace
}  // namespace talvo
