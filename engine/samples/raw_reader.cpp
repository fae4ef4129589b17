// Takes all that a block needs from the ring, or nothing; then its length doesn't count either.
#include "samples/raw_reader.h"

#include <algorithm>

namespace talvo {

RawReader::RawReader(int in_rate, int out_rate)
    : in_rate_(static_cast<std::uint32_t>(in_rate)),
      out_rate_(static_cast<std::uint32_t>(out_rate)),
      lengths_(out_rate_, in_rate_) {
  if (in_rate != out_rate) resampler_.emplace();
}

bool RawReader::Read(SPSCRingBuffer<float>& ring, std::span<float> out) {
  if (!resampler_) return ring.Pop(out);
  BlockLengths lengths = lengths_;
  const std::span<float> in = scratch_.Take(lengths.Next(out.size()));
  if (in.empty() || !ring.Pop(in)) return false;
  lengths_ = lengths;
  const std::size_t count = resampler_->Resample(in, out, in_rate_, out_rate_, 1);
  std::ranges::fill(out.subspan(count), 0.0F);
  return true;
}

}  // namespace talvo
