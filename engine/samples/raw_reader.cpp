// Whole numbers decide how much to read, so that no sample is lost to rounding.
#include "samples/raw_reader.h"

#include <algorithm>

namespace talvo {

RawReader::RawReader(int in_rate, int out_rate)
    : in_rate_(static_cast<std::size_t>(in_rate)), out_rate_(static_cast<std::size_t>(out_rate)) {
  if (in_rate != out_rate) resampler_.emplace(in_rate, 1, out_rate, 1);
}

bool RawReader::Read(SPSCRingBuffer<float>& ring, std::span<float> out) {
  if (!resampler_) return ring.Pop(out);
  const std::span<float> in = scratch_.Take(out.size() * in_rate_ / out_rate_);
  if (in.empty() || !ring.Pop(in)) return false;
  if (!resampler_->Resample(in, out)) std::ranges::fill(out, 0.0F);
  return true;
}

}  // namespace talvo
