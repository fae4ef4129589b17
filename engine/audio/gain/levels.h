// How loud a piece of sound is, in decibels below full scale.
#pragma once

#include <span>

namespace talvo {

// The level of silence, and of all that is quieter than this.
inline constexpr float kSilenceDbfs = -70;

float calculateRMSdBFS(std::span<const float> samples);
float calculatePeakdBFS(std::span<const float> samples);

// Divides what a sample has beyond the threshold by the ratio, and keeps the result within full scale.
void SoftLimiter(std::span<float> samples, float threshold, float ratio);

}  // namespace talvo
