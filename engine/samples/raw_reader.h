// Reads a ring of samples at another rate than they were written.
#pragma once

#include <optional>
#include <span>

#include "samples/audio_utils.h"
#include "samples/resampler.h"
#include "samples/ring.h"

namespace talvo {

class RawReader {
 public:
  RawReader(int in_rate, int out_rate);

  // False while the ring holds too little for `out`. A length that the rates don't allow gives silence.
  bool Read(SPSCRingBuffer<float>& ring, std::span<float> out);

 private:
  const std::size_t in_rate_;
  const std::size_t out_rate_;
  std::optional<AudioResampler> resampler_;  // only between different rates
  Scratch scratch_;
};

}  // namespace talvo
