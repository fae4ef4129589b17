// One step of a mono stream from one rate to another, with room of its own for the result. Where the two
// rates are the same, it costs nothing. One thread uses it at a time.
#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "samples/audio_utils.h"
#include "samples/block_lengths.h"
#include "samples/resampler.h"

namespace talvo {

class RateConverter {
 public:
  RateConverter(int in_rate, int out_rate);

  // How many samples come of so many, to the nearest whole number. Convert may give one more or less.
  std::size_t OutputCount(std::size_t count) const;
  // The same, and makes room for them now, so that Convert needn't.
  std::size_t Reserve(std::size_t count);
  // The result is `samples` itself, or valid until the next call. It is empty when the resampler fails.
  std::span<const float> Convert(std::span<const float> samples);

 private:
  const double ratio_;
  BlockLengths lengths_;
  std::optional<AudioResampler> resampler_;
  Scratch converted_;
};

}  // namespace talvo
