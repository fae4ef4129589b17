// The largest 16-bit number is a little less than 1, so the way there clamps.
#include "samples/audio_utils.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace talvo::AudioUtils {

constexpr float kPcmScale = 32768;

void PcmToFloat(std::span<const std::int16_t> in, std::span<float> out) {
  std::ranges::transform(in.first(std::min(in.size(), out.size())), out.begin(),
                         [](std::int16_t sample) { return static_cast<float>(sample) / kPcmScale; });
}

void FloatToPcm(std::span<const float> in, std::span<std::int16_t> out) {
  std::ranges::transform(in.first(std::min(in.size(), out.size())), out.begin(), [](float sample) {
    return static_cast<std::int16_t>(std::clamp(sample * kPcmScale, -kPcmScale, kPcmScale - 1));
  });
}

std::span<const float> ToMono(std::span<const float> samples, std::size_t channels, Scratch& room) {
  if (channels <= 1) return samples;
  const std::span<float> mono = room.Take(samples.size() / channels);
  const float* frame = samples.data();
  for (float& sample : mono) {
    sample = std::accumulate(frame, frame + channels, 0.0F) / static_cast<float>(channels);
    frame += channels;
  }
  return mono;
}

int MsToSamples(int ms, int sample_rate) {
  using Int = std::numeric_limits<int>;
  const std::int64_t samples = std::int64_t{ms} * sample_rate / 1000;
  return static_cast<int>(std::clamp<std::int64_t>(samples, Int::min(), Int::max()));
}

std::size_t SamplesIn(int ms, int sample_rate) {
  return static_cast<std::size_t>(std::max(0, MsToSamples(ms, sample_rate)));
}

}  // namespace talvo::AudioUtils
