// Takes the other side's voice, which the agent's speaker plays, out of the agent's microphone. It serves the
// SDK's own devices, which no host can reach on Linux.
//
//   AecIntegration aec;
//   aec.SetSpeakerReferenceBuffer(reference);
//   aec.SetAlgorithm(AecAlgorithm::AEC3);
//   aec.Process(captured, cleaned);  // on the microphone's thread, mono at kAecRate
//
// Whenever it can't cancel, the sound passes unchanged: while it is disabled, has no algorithm or the speaker
// plays nothing. A canceller that fails block after block is given up until the algorithm is set again.
//
// One thread calls Process and one at a time all the rest. Process waits for moments only: cancellers are
// built and destroyed outside the lock that it takes.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <utility>

#include "audio/echo/aec_processor.h"
#include "audio/echo/speaker_reference.h"
#include "samples/audio_utils.h"

namespace talvo {

class AecIntegration {
 public:
  static constexpr int kAecRate = SpeakerReferenceBuffer::kRate;
  using Factory = std::function<decltype(CreateAecProcessor)>;

  explicit AecIntegration(Factory factory = CreateAecProcessor) : factory_(std::move(factory)) {}

  void SetSpeakerReferenceBuffer(std::shared_ptr<SpeakerReferenceBuffer> reference);
  // Gets the text of the last error when a canceller is given up. It runs in Process, without the lock.
  void SetHardFailureCallback(std::function<void(std::string)> callback);

  // Keeps the canceller and what it has learned.
  void SetEnabled(bool enabled) { enabled_ = enabled; }
  bool IsEnabled() const { return enabled_; }
  // False when the canceller can't be made; the algorithm is None then.
  bool SetAlgorithm(AecAlgorithm algorithm);
  AecAlgorithm GetAlgorithm() const { return algorithm_; }
  // A canceller that runs is replaced, and begins to learn anew.
  void SetLevel(AecLevel level);
  // Back to the algorithm None, with an empty reference.
  void Reset();

  // The two are of the same length, and may be the same place.
  void Process(std::span<const float> capture, std::span<float> out);

 private:
  std::unique_ptr<IAecProcessor> Build(AecAlgorithm algorithm) const;
  void Install(AecAlgorithm algorithm, std::unique_ptr<IAecProcessor> processor);
  std::span<const float> ReadReference(std::size_t count);
  void GiveUp(std::unique_lock<std::mutex>& lock, const std::string& error);

  const Factory factory_;
  AecLevel level_ = AecLevel::Conversational;
  std::atomic<bool> enabled_ = true;

  std::mutex mutex_;  // guards all that follows; whoever holds it is the reference's one reader
  std::atomic<AecAlgorithm> algorithm_ = AecAlgorithm::None;  // None exactly when there is no processor
  std::unique_ptr<IAecProcessor> processor_;
  std::shared_ptr<SpeakerReferenceBuffer> reference_;
  Scratch played_;
  std::size_t silence_ = 0;  // samples since the speaker last played something
  std::uint32_t consecutive_errors_ = 0;
  std::function<void(std::string)> on_hard_failure_;
};

}  // namespace talvo
