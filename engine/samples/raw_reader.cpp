// Where `out` is as long as no whole number of the ring's samples, the rest counts for the next one. Otherwise
// the sound would pile up in the ring, and leave a gap at the end of each block.
#include "samples/raw_reader.h"

#include <algorithm>

namespace talvo {

RawReader::RawReader(int in_rate, int out_rate)
    : in_rate_(static_cast<std::uint32_t>(in_rate)), out_rate_(static_cast<std::uint32_t>(out_rate)) {
  if (in_rate != out_rate) resampler_.emplace();
}

bool RawReader::Read(SPSCRingBuffer<float>& ring, std::span<float> out) {
  if (!resampler_) return ring.Pop(out);
  const std::uint64_t length = std::uint64_t{out.size()} * in_rate_ + remainder_;
  const std::span<float> in = scratch_.Take(length / out_rate_);
  if (in.empty() || !ring.Pop(in)) return false;
  remainder_ = length % out_rate_;
  const std::size_t count = resampler_->Resample(in, out, in_rate_, out_rate_, 1);
  std::ranges::fill(out.subspan(count), 0.0F);
  return true;
}

}  // namespace talvo
