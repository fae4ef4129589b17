// A steady sound goes through the ring, so that every gap shows.
#include "samples/raw_reader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace talvo {
namespace {

// RawReader must spread the fractions over the blocks: 512 samples at 48000 need 170.67 of a ring
// at 16000.
TEST(RawReader, NeitherClicksNorDriftsWhenABlockIsNoWholeNumberOfSamples) {
  constexpr int kBlocks = 300;
  const struct {
    int in_rate, out_rate;
    std::size_t block;
  } cases[] = {{16000, 48000, 960}, {16000, 48000, 512}, {8000, 48000, 1025}, {44100, 48000, 512}};
  for (const auto& [in_rate, out_rate, block] : cases) {
    RawReader reader(in_rate, out_rate);
    // Multiplying first keeps the total whole: 300 blocks of 512 take 51200 samples at 16000,
    // where 170 for each block would make only 51000.
    const std::size_t written = kBlocks * block * in_rate / out_rate;
    SPSCRingBuffer<float> ring(written);
    ring.Push(std::vector<float>(written, 0.5F));
    std::vector<float> out(block);
    std::size_t clicks = 0;
    for (int i = 0; i < kBlocks; ++i) {
      // Fails as soon as the blocks so far have asked for more than was written.
      ASSERT_TRUE(reader.Read(ring, out)) << i;
      // The first blocks fill the filter.
      if (i >= 10)
        clicks += std::ranges::count_if(out, [](float sample) { return std::abs(sample - 0.5F) > 0.01F; });
    }
    EXPECT_EQ(clicks, 0U) << in_rate << " to " << out_rate << " in blocks of " << block;
    // A rest would mean that the reader falls behind the writer.
    EXPECT_EQ(ring.Size(), 0U) << in_rate << " to " << out_rate << " in blocks of " << block;
  }
}

}  // namespace
}  // namespace talvo
