// Carries what the speaker plays to the echo canceller on the microphone's side, without locks.
//
//   const auto reference = std::make_shared<SpeakerReferenceBuffer>();
//   sink->AddOutputObserver(std::make_shared<SpeakerRefObserver>(reference));
//   aec.SetSpeakerReferenceBuffer(reference);
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>

#include "audio/devices/audio_element.h"
#include "samples/rate_converter.h"
#include "samples/ring.h"

namespace talvo {

// One thread writes and one reads.
struct SpeakerReferenceBuffer {
  static constexpr int kRate = 48000;

  SPSCRingBuffer<float> ring{65536};                 // 1.37 s of mono sound
  alignas(64) std::atomic<std::size_t> dropped = 0;  // samples that found no room
};

// Writes a sink's sound into the buffer, at the buffer's rate.
class SpeakerRefObserver final : public IAudioOutputObserver {
 public:
  explicit SpeakerRefObserver(std::shared_ptr<SpeakerReferenceBuffer> buffer) : buffer_(std::move(buffer)) {}

  // A rate of 0 stands for the one before.
  void OnAudioBuffer(std::span<const float> samples, std::uint32_t sample_rate) override;

 private:
  void EnsureResampler(std::uint32_t sample_rate);

  const std::shared_ptr<SpeakerReferenceBuffer> buffer_;
  std::uint32_t device_rate_ = 0;
  std::optional<RateConverter> resampler_;
};

}  // namespace talvo
