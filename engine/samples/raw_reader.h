// Reads a ring of samples at another rate than they were written.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "samples/audio_utils.h"
#include "samples/block_lengths.h"
#include "samples/resampler.h"
#include "samples/ring.h"

namespace talvo {

class RawReader {
 public:
  RawReader(int in_rate, int out_rate);

  // False while the ring holds too little for `out`. One that is shorter than a sample of the ring may never be
  // filled.
  bool Read(SPSCRingBuffer<float>& ring, std::span<float> out);

 private:
  const std::uint32_t in_rate_;
  const std::uint32_t out_rate_;
  BlockLengths lengths_;                   // in the ring's samples
  std::optional<SrcResampler> resampler_;  // only between different rates
  Scratch scratch_;
};

}  // namespace talvo
