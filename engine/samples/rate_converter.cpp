// An AudioResampler where one is needed.
#include "samples/rate_converter.h"

#include <cmath>

namespace talvo {

RateConverter::RateConverter(int in_rate, int out_rate)
    : ratio_(static_cast<double>(out_rate) / in_rate), lengths_(in_rate, out_rate, in_rate / 2) {
  // With equal rates resampler_ stays empty, and Convert hands back its input.
  if (in_rate != out_rate) resampler_.emplace(in_rate, 1, out_rate, 1);
}

std::size_t RateConverter::OutputCount(std::size_t count) const {
  // 512 samples from 48000 to 16000 make 170.67, so this says 171.
  return static_cast<std::size_t>(std::llround(static_cast<double>(count) * ratio_));
}

std::size_t RateConverter::Reserve(std::size_t count) {
  return resampler_ ? converted_.Take(OutputCount(count)).size() : count;
}

std::span<const float> RateConverter::Convert(std::span<const float> samples) {
  if (!resampler_) return samples;
  // Resample refuses room that is more than one sample off the rounded count, so lengths_ must
  // stay within one of it.
  const std::span<float> converted = converted_.Take(lengths_.Next(samples.size()));
  return resampler_->Resample(samples, converted) ? converted : std::span<float>();
}

}  // namespace talvo
