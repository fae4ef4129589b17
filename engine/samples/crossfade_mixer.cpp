// The weight tells how much of the translation is heard; the loudness of both streams follows from it.
#include "samples/crossfade_mixer.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <numeric>
#include <utility>

#include "common/log.h"

namespace talvo {
namespace {

constexpr std::int32_t kMaxFadeMs = 5000;
constexpr int kCapacityMs = 2000;

// Somebody who wants to see a mixer at work creates this file before the call.
constexpr const char* kDiagnosticsMarker = ".talvoCrossfadeLoggingEnabled";
constexpr int kCallsPerDiagnosticsLine = 50;

std::int32_t ClampDuration(const char* name, std::int32_t ms) {
  if (ms < 0) Log().warn("AudioCrossfadeMixer: {} {} < 0, clamping to 0", name, ms);
  if (ms > kMaxFadeMs) Log().warn("AudioCrossfadeMixer: {} {} > {}, clamping", name, ms, kMaxFadeMs);
  return std::clamp(ms, 0, kMaxFadeMs);
}

AudioCrossfadeMixerConfig Clamp(AudioCrossfadeMixerConfig config) {
  if (config.sample_rate < 1) {
    Log().warn("AudioCrossfadeMixer: invalid sample_rate {}, clamping to 16000", config.sample_rate);
    config.sample_rate = 16000;
  }
  config.fade_in_ms = ClampDuration("fade_in_ms", config.fade_in_ms);
  config.fade_out_ms = ClampDuration("fade_out_ms", config.fade_out_ms);
  config.debounce_ms = ClampDuration("debounce_ms", config.debounce_ms);
  if (config.ducking_level < 0 || config.ducking_level > 1) {
    Log().warn("AudioCrossfadeMixer: ducking_level {} out of [0,1], clamping", config.ducking_level);
    config.ducking_level = std::clamp(config.ducking_level, 0.0F, 1.0F);
  }
  return config;
}

float RampStep(std::size_t samples) {
  return samples == 0 ? 1.0F : 1.0F / static_cast<float>(samples);
}

float RootMeanSquare(std::span<const float> samples) {
  if (samples.empty()) return 0;
  const double sum = std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
  return static_cast<float>(std::sqrt(sum / static_cast<double>(samples.size())));
}

bool DiagnosticsWanted() {
  std::error_code error;
  const std::filesystem::path marker = std::filesystem::temp_directory_path(error) / kDiagnosticsMarker;
  if (error || !std::filesystem::exists(marker, error)) return false;
  Log().info("AudioCrossfadeMixer: diagnostic logging enabled via {}", marker.string());
  return true;
}

}  // namespace

AudioCrossfadeMixer::AudioCrossfadeMixer(const AudioCrossfadeMixerConfig& config)
    : config_(Clamp(config)),
      step_up_(RampStep(AudioUtils::SamplesIn(config_.fade_in_ms, config_.sample_rate))),
      step_down_(RampStep(AudioUtils::SamplesIn(config_.fade_out_ms, config_.sample_rate))),
      debounce_samples_(AudioUtils::SamplesIn(config_.debounce_ms, config_.sample_rate)),
      diagnostics_(DiagnosticsWanted()),
      stream1_(AudioUtils::SamplesIn(kCapacityMs, config_.sample_rate)),
      stream2_(AudioUtils::SamplesIn(kCapacityMs, config_.sample_rate)),
      hi_(config_.swap_streams == 0 ? stream1_ : stream2_),
      lo_(config_.swap_streams == 0 ? stream2_ : stream1_) {
  tail_.samples.resize(AudioUtils::SamplesIn(config_.fade_out_ms, config_.sample_rate));
  Log().info(
      "AudioCrossfadeMixer: created — sample_rate={} fade_in_ms={} fade_out_ms={} debounce_ms={} "
      "activity_threshold={:.4f} lo_gain={:.3f} ducking_level={:.3f} ramp_step_up={:.6f} "
      "ramp_step_down={:.6f} debounce_frames={}",
      config_.sample_rate, config_.fade_in_ms, config_.fade_out_ms, config_.debounce_ms,
      config_.activity_threshold, config_.lo_gain, config_.ducking_level, step_up_, step_down_,
      debounce_samples_);
}

bool AudioCrossfadeMixer::GetMixed(std::span<float> out) {
  const std::span<float> lo = lo_scratch_.Take(out.size());
  if (!lo_.Pop(lo)) return false;
  const std::span<float> hi = hi_scratch_.Take(out.size());
  const bool hi_present = hi_.Pop(hi);
  if (hi_present) {
    FollowHi(hi);
  } else {
    hi_active_ = false;
    if (weight_ > 0) {
      fading_down_ = true;
      tail_.Play();
    } else {
      FollowSilence(out.size());
    }
  }
  Mix(hi_present, hi, lo, out);
  if (diagnostics_) LogState();
  return true;
}

void AudioCrossfadeMixer::FollowHi(std::span<const float> hi) {
  tail_.Record(hi);
  hi_active_ = RootMeanSquare(hi) >= config_.activity_threshold;
  if (hi_active_) {
    tail_.playing = false;
    silence_samples_ = 0;
    fading_down_ = false;
  } else {
    FollowSilence(hi.size());
  }
}

void AudioCrossfadeMixer::FollowSilence(std::size_t count) {
  silence_samples_ += count;
  if (silence_samples_ >= debounce_samples_) fading_down_ = true;
}

// The square roots keep the loudness even while one stream gives way to the other.
void AudioCrossfadeMixer::Mix(bool hi_present, std::span<const float> hi, std::span<const float> lo,
                              std::span<float> out) {
  const float ducking = config_.ducking_level;
  for (std::size_t i = 0; i < out.size(); ++i) {
    if (fading_down_) {
      weight_ = std::max(weight_ - step_down_, 0.0F);
    } else if (hi_present) {
      weight_ = std::min(weight_ + step_up_, 1.0F);
    }
    const float lo_weight = (1 - ducking) * std::sqrt(1 - weight_) + ducking;
    const float hi_sample = hi_present ? hi[i] : tail_.Next();
    out[i] = lo_weight * config_.lo_gain * lo[i] + std::sqrt(weight_) * hi_sample;
  }
}

void AudioCrossfadeMixer::LogState() {
  if (++calls_ % kCallsPerDiagnosticsLine != 0) return;
  Log().info("AudioCrossfadeMixer: weight={:.3f} hi_active={} fading_down={} hi_avail={} lo_avail={}",
             weight_, hi_active_, fading_down_, hi_.Size(), lo_.Size());
}

void AudioCrossfadeMixer::Reset() {
  stream1_.Reset();
  stream2_.Reset();
  tail_ = {.samples = std::vector<float>(tail_.samples.size())};
  weight_ = 0;
  silence_samples_ = 0;
  fading_down_ = false;
}

void AudioCrossfadeMixer::Tail::Record(std::span<const float> block) {
  if (samples.empty()) return;
  block = block.last(std::min(block.size(), samples.size()));
  CopyIntoRing(block, samples, end);
  end = (end + block.size()) % samples.size();
  count = std::min(count + block.size(), samples.size());
}

void AudioCrossfadeMixer::Tail::Play() {
  if (playing || count == 0) return;
  playing = true;
  next = (end + samples.size() - count) % samples.size();
  remaining = count;
}

float AudioCrossfadeMixer::Tail::Next() {
  if (!playing || remaining == 0) return 0;
  --remaining;
  return samples[std::exchange(next, (next + 1) % samples.size())];
}

}  // namespace talvo
