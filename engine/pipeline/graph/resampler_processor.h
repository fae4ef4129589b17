// Brings sound to the rate and the channels that the next model wants, on the thread that brings it. It knows
// mono and stereo; a frame that it can't convert, or find a buffer for, is dropped.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "pipeline/graph/nodes.h"
#include "samples/audio_utils.h"
#include "samples/i_audio_resampler.h"

namespace talvo::pipeline {

class ResamplerProcessor final : public ControlAwareProcessor<AudioFrame, AudioFrame> {
 public:
  ResamplerProcessor(std::shared_ptr<AudioBufferPool> pool, std::unique_ptr<IAudioResampler> resampler,
                     std::uint32_t target_rate, std::uint32_t target_channels);

  // Frames and commands from one thread at a time.
  using ControlAwareProcessor::On;
  void On(AudioFrame&& frame) override;

 private:
  void OnControl(const ControlFrame& frame) override;
  std::optional<std::span<const float>> MixChannels(const AudioFrame& frame);
  std::span<const float> ConvertRate(std::span<const float> samples, const AudioFrame& frame);

  const std::shared_ptr<AudioBufferPool> pool_;
  const std::unique_ptr<IAudioResampler> resampler_;
  const std::uint32_t target_rate_;
  const std::uint32_t target_channels_;
  Scratch mix_buffer_;
  Scratch resample_buffer_;
};

}  // namespace talvo::pipeline
