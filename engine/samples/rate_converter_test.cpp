// A steady sound goes in, so that every sample that is added or lost shows.
#include "samples/rate_converter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace talvo {
namespace {

TEST(RateConverter, NeitherClicksNorDriftsWhenABlockMakesNoWholeNumberOfSamples) {
  constexpr int kBlocks = 300;
  const struct {
    int in_rate, out_rate;
    std::size_t block;
  } cases[] = {{48000, 16000, 960},
               {48000, 16000, 512},
               {44100, 48000, 512},
               {11025, 48000, 220},
               {48000, 44100, 256}};
  for (const auto& [in_rate, out_rate, block] : cases) {
    RateConverter converter(in_rate, out_rate);
    const std::vector<float> steady(block, 0.5F);
    std::size_t total = 0, clicks = 0;
    for (int i = 0; i < kBlocks; ++i) {
      const std::span<const float> out = converter.Convert(steady);
      total += out.size();
      // The first blocks fill the filter.
      if (i >= 10)
        clicks += std::ranges::count_if(out, [](float sample) { return std::abs(sample - 0.5F) > 0.01F; });
    }
    EXPECT_EQ(clicks, 0U) << in_rate << " to " << out_rate << " in blocks of " << block;
    EXPECT_NEAR(total, 1.0 * kBlocks * block * out_rate / in_rate, 1) << in_rate << " to " << out_rate;
  }
}

}  // namespace
}  // namespace talvo
