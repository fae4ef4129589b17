// Plain loops, which the compiler may vectorise.
#include "audio/gain/levels.h"

#include <algorithm>
#include <cmath>

namespace talvo {
namespace {

// Reduces samples to one level, their root mean square or their highest magnitude, and softens
// peaks. Both levels pass through ToDbfs, whose check keeps zero away from the logarithm.
float ToDbfs(double level) {
  return level > 0 ? std::max(kSilenceDbfs, static_cast<float>(20 * std::log10(level))) : kSilenceDbfs;
}

float CalculatePeak(std::span<const float> samples) {
  float peak = 0;
  for (const float sample : samples) peak = std::max(peak, std::abs(sample));
  return peak;
}

}  // namespace

float calculateRMSdBFS(std::span<const float> samples) {
  if (samples.empty()) return kSilenceDbfs;
  double squares = 0;
  for (const double sample : samples) squares += sample * sample;
  return ToDbfs(std::sqrt(squares / static_cast<double>(samples.size())));
}

float calculatePeakdBFS(std::span<const float> samples) {
  return ToDbfs(CalculatePeak(samples));
}

void SoftLimiter(std::span<float> samples, float threshold, float ratio) {
  for (float& sample : samples) {
    const float excess = std::abs(sample) - threshold;
    // At threshold 0.95 and ratio 10, a sample of -3 has an excess of 2.05 and becomes -1.155,
    // which the clamp then brings to -1.
    if (excess > 0) sample = std::copysign(threshold + excess / ratio, sample);
    sample = std::clamp(sample, -1.0F, 1.0F);
  }
}

}  // namespace talvo
