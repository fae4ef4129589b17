// Small things that all of the audio code uses.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace talvo {

// Room for a block, kept from call to call. It only grows, so that blocks of the usual lengths cost nothing.
class Scratch {
 public:
  std::span<float> Take(std::size_t count) {
    if (samples_.size() < count) samples_.resize(count);
    return std::span(samples_).first(count);
  }

 private:
  std::vector<float> samples_;
};

namespace AudioUtils {

// Between 16-bit samples and floats between -1 and 1, for as many as both sides have.
void PcmToFloat(std::span<const std::int16_t> in, std::span<float> out);
void FloatToPcm(std::span<const float> in, std::span<std::int16_t> out);

// The mean of the interleaved channels, in `room`; with one channel, the samples themselves.
std::span<const float> ToMono(std::span<const float> samples, std::size_t channels, Scratch& room);

// The samples in so many milliseconds at this rate, rounded down; the arguments may be swapped.
int MsToSamples(int ms, int sample_rate);
// The same as the length of a buffer, which is never negative.
std::size_t SamplesIn(int ms, int sample_rate);

}  // namespace AudioUtils
}  // namespace talvo
