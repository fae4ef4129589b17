// Conversion between sample rates, block by block. Both classes keep the end of each block for the next, so
// that a stream of blocks sounds as if it had been converted at once. They differ in what they promise:
//
// - SrcResampler takes any rates with each block and says how many samples came out.
// - AudioResampler keeps to its two rates and fills exactly the room that it is given, with silence at the end
//   of the first blocks.
//
// Each object serves one thread at a time.
#pragma once

#include <memory>
#include <span>

#include <samplerate.h>

#include "samples/i_audio_resampler.h"

namespace talvo {

struct SrcDelete {
  void operator()(SRC_STATE* state) const { src_delete(state); }
};
using SrcState = std::unique_ptr<SRC_STATE, SrcDelete>;

class SrcResampler final : public pipeline::IAudioResampler {
 public:
  explicit SrcResampler(int converter_type = SRC_SINC_MEDIUM_QUALITY) : converter_type_(converter_type) {}

  std::size_t Resample(std::span<const float> in, std::span<float> out, std::uint32_t in_rate,
                       std::uint32_t out_rate, std::uint32_t channels) override;
  void Reset() override;
  std::size_t OutputCount(std::size_t in_samples, std::uint32_t in_rate,
                          std::uint32_t out_rate) const override;

 private:
  bool HasStateFor(std::uint32_t channels);

  const int converter_type_;
  SrcState state_;
  std::uint32_t channels_ = 0;  // that state_ is for
};

class AudioResampler {
 public:
  // Throws when the channel counts differ or the converter can't be made.
  AudioResampler(int in_rate, int in_channels, int out_rate, int out_channels,
                 int converter_type = SRC_SINC_MEDIUM_QUALITY);

  // The room must be for as many frames as the rates make of those in `in`, give or take one; otherwise the
  // result is false and nothing is written.
  bool Resample(std::span<const float> in, std::span<float> out);

 private:
  const std::size_t channels_;
  const double ratio_;
  SrcState state_;
};

}  // namespace talvo
