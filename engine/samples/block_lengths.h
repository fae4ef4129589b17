// How many whole samples each block of a stream makes at another rate. What rounding leaves over of one block
// counts for the next, so that the stream neither gains nor loses time: a resampler would fill a room that is
// always a little too long with clicks, and sound would pile up before one that is always too short.
#pragma once

#include <cstddef>
#include <cstdint>

namespace talvo {

class BlockLengths {
 public:
  // Lengths are rounded down, with half of `in_rate` left over at the start to the nearest whole number.
  BlockLengths(std::uint64_t in_rate, std::uint64_t out_rate, std::uint64_t left_over = 0)
      : in_rate_(in_rate), out_rate_(out_rate), left_over_(left_over) {}

  std::size_t Next(std::size_t count) {
    const std::uint64_t length = count * out_rate_ + left_over_;
    left_over_ = length % in_rate_;
    return length / in_rate_;
  }

 private:
  std::uint64_t in_rate_, out_rate_;
  std::uint64_t left_over_;  // in parts of a sample, of which `in_rate_` make one
};

}  // namespace talvo
