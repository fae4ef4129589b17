// Lengths, rates and channel counts, right and wrong ones.
#include "samples/resampler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "samples/audio_utils.h"

namespace talvo {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::FloatNear;
using ::testing::Ne;

TEST(SrcResampler, ConvertsAStreamBlockByBlock) {
  SrcResampler resampler;
  EXPECT_EQ(resampler.OutputCount(960, 16000, 48000), 2881U);
  const std::vector<float> in(441, 0.5F);
  std::vector<float> out(resampler.OutputCount(in.size(), 44100, 16000));
  std::size_t total = 0, count = 0;
  // 441 samples at 44100 are 10 ms, so each call makes about 160. The total adds up all blocks,
  // while count keeps the length of the last one.
  for (int i = 0; i < 1000; ++i) total += count = resampler.Resample(in, out, 44100, 16000, 1);
  EXPECT_NEAR(static_cast<double>(total), 160'000, 100);  // only the filter's own length is missing
  // Behind count the room holds no samples of the last block, so it is cut off before the check.
  out.resize(count);
  EXPECT_THAT(out, Each(FloatNear(0.5F, 1e-3F)));
}

TEST(SrcResampler, GivesNothingWithoutSoundRatesOrChannels) {
  struct {
    // Each case spoils one argument: the input, either rate, or the channels.
    std::size_t in;
    std::uint32_t in_rate, out_rate, channels;
  } const cases[] = {{0, 8000, 8000, 1}, {8, 0, 8000, 1}, {8, 8000, 0, 1}, {8, 8000, 8000, 0}};
  SrcResampler resampler;
  for (const auto& [count, in_rate, out_rate, channels] : cases) {
    // No result can be 9, so a 9 that is still there shows a place that wasn't written.
    std::vector<float> out(100, 9);
    const std::vector<float> in(count);
    EXPECT_EQ(resampler.Resample(in, out, in_rate, out_rate, channels), 0U);
    EXPECT_THAT(out, Each(9));
  }
}

TEST(AudioResampler, FillsTheRoomOrRefusesIt) {
  const std::vector<float> in(960, 0.5F);
  // 960 samples make 320, and one more or less is accepted too.
  for (const std::size_t count : {319U, 320U, 321U}) {
    // A new resampler for each length starts with an empty filter, so the silence at the end must
    // overwrite the nines as well.
    AudioResampler resampler(48000, 1, 16000, 1);
    std::vector<float> out(count, 9);
    EXPECT_TRUE(resampler.Resample(in, out));
    EXPECT_THAT(out, Each(Ne(9))) << count;
  }
  AudioResampler resampler(48000, 1, 16000, 1);
  // Two more than 320 is refused, before anything is written.
  std::vector<float> out(322, 9);
  EXPECT_FALSE(resampler.Resample(in, out));
  EXPECT_THAT(out, Each(9));

  AudioResampler stereo(48000, 2, 16000, 2);
  out.resize(320);  // 160 frames from 480
  EXPECT_TRUE(stereo.Resample(in, out));
  EXPECT_THROW(AudioResampler(16000, 2, 48000, 1), std::invalid_argument);
}

TEST(AudioUtils, ConvertsSamplesAndTimes) {
  std::vector<std::int16_t> pcm(6, 9);
  // Values beyond full scale are clamped, as -3 shows. Five samples go into six places, and the
  // last one keeps its 9.
  AudioUtils::FloatToPcm(std::vector{1.0F, -1.0F, 0.5F, -0.00002F, -3.0F}, pcm);
  EXPECT_THAT(pcm, ElementsAre(32767, -32768, 16384, 0, -32768, 9));
  std::vector<float> two(2);
  // Here the room is the shorter side, and only two of the four samples are converted.
  AudioUtils::PcmToFloat(std::vector<std::int16_t>{-32768, 16384, 1, 2}, two);
  EXPECT_THAT(two, ElementsAre(-1, 0.5F));

  EXPECT_EQ(AudioUtils::MsToSamples(20, 16000), 320);
  // The exact result, 96 thousand million, doesn't fit an int, so the largest int stands for it.
  EXPECT_EQ(AudioUtils::MsToSamples(2'000'000'000, 48000), std::numeric_limits<int>::max());
}

}  // namespace
}  // namespace talvo
