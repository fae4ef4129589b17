// What the pipeline needs of a sample-rate converter.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace talvo::pipeline {

// Converts one stream block by block; what it keeps of a block carries over into the next. Samples are
// interleaved, and counts are of samples, not of frames.
class IAudioResampler {
 public:
  virtual ~IAudioResampler() = default;

  // Returns how many samples it wrote: 0 on any error, and fewer than `out` has room for as a rule.
  virtual std::size_t Resample(std::span<const float> in, std::span<float> out, std::uint32_t in_rate,
                               std::uint32_t out_rate, std::uint32_t channels) = 0;
  // Forgets the stream so far.
  virtual void Reset() = 0;
  // How much room Resample needs for so many samples.
  virtual std::size_t OutputCount(std::size_t in_samples, std::uint32_t in_rate,
                                  std::uint32_t out_rate) const = 0;
};

}  // namespace talvo::pipeline
