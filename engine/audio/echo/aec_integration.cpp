// In two parts: the choice of the canceller, and what the microphone's thread does with it.
#include "audio/echo/aec_integration.h"

#include <algorithm>

#include "common/log.h"

namespace talvo {
namespace {

// Some seconds of sound: by then it is no passing trouble.
constexpr std::uint32_t kErrorsUntilHardFailure = 200;

// The speaker's blocks come when they please: several at once, or one late. So long they may be ahead or
// away.
constexpr std::size_t kLongestSlip = AecIntegration::kAecRate / 10;

}  // namespace

void AecIntegration::SetSpeakerReferenceBuffer(std::shared_ptr<SpeakerReferenceBuffer> reference) {
  const std::lock_guard lock(mutex_);
  reference_.swap(reference);
}

void AecIntegration::SetHardFailureCallback(std::function<void(std::string)> callback) {
  const std::lock_guard lock(mutex_);
  on_hard_failure_.swap(callback);
}

bool AecIntegration::SetAlgorithm(AecAlgorithm algorithm) {
  if (algorithm == algorithm_) return true;
  Log().info("AecIntegration: switching algorithm {} -> {}", GetEnumName(GetAlgorithm()),
             GetEnumName(algorithm));
  std::unique_ptr<IAecProcessor> processor = algorithm == AecAlgorithm::None ? nullptr : Build(algorithm);
  const AecAlgorithm achieved = processor ? algorithm : AecAlgorithm::None;
  Install(achieved, std::move(processor));
  return achieved == algorithm;
}

void AecIntegration::SetLevel(AecLevel level) {
  if (std::exchange(level_, level) == level) return;
  if (algorithm_ != AecAlgorithm::AEC3) {
    Log().info("AecIntegration: AEC level set to {} (applies on next AEC3 build)", GetEnumName(level));
  } else if (std::unique_ptr<IAecProcessor> processor = Build(AecAlgorithm::AEC3)) {
    Install(AecAlgorithm::AEC3, std::move(processor));
    Log().info("AecIntegration: AEC level -> {} (processor rebuilt)", GetEnumName(level));
  } else {
    Log().error("AecIntegration: rebuild for level {} failed; keeping current processor", GetEnumName(level));
  }
}

void AecIntegration::Reset() {
  if (const AecAlgorithm algorithm = algorithm_; algorithm != AecAlgorithm::None)
    Log().info("AecIntegration::Reset: dropping {} processor (will be rebuilt on next SetAlgorithm)",
               GetEnumName(algorithm));
  Install(AecAlgorithm::None, nullptr);
}

// A valid processor, or null.
std::unique_ptr<IAecProcessor> AecIntegration::Build(AecAlgorithm algorithm) const {
  std::unique_ptr<IAecProcessor> processor = factory_(algorithm, kAecRate, 1, level_);
  if (processor && processor->IsValid()) return processor;
  if (processor) {
    Log().error(
        "AecIntegration: processor reports IsValid()==false for algorithm={} at {}Hz — staying in "
        "passthrough.",
        GetEnumName(algorithm), kAecRate);
  } else {
    Log().error(
        "AecIntegration: CreateAecProcessor returned null for algorithm={} at {}Hz — staying in passthrough.",
        GetEnumName(algorithm), kAecRate);
  }
  return nullptr;
}

void AecIntegration::Install(AecAlgorithm algorithm, std::unique_ptr<IAecProcessor> processor) {
  const std::lock_guard lock(mutex_);
  processor_.swap(processor);  // the old one ends with the function, after the lock
  algorithm_ = algorithm;
  consecutive_errors_ = 0;
  if (!reference_) return;
  reference_->ring.Skip(reference_->ring.Size());  // Reset() would need the speaker's side at rest
  reference_->dropped = 0;
}

// ---- The microphone's thread -----------------------------------------------------------------------------

void AecIntegration::Process(std::span<const float> capture, std::span<float> out) {
  if (capture.data() != out.data()) std::ranges::copy(capture, out.begin());
  if (out.empty() || !enabled_) return;
  std::unique_lock lock(mutex_);
  if (!processor_ || !reference_) return;
  const std::span<const float> played = ReadReference(out.size());
  if (silence_ > kLongestSlip) return;
  try {
    processor_->AnalyzeRender(played);
    processor_->ProcessCapture(out);
    consecutive_errors_ = 0;
  } catch (const std::exception& error) {
    if (++consecutive_errors_ == kErrorsUntilHardFailure) GiveUp(lock, error.what());
  }
}

// What the speaker has played, in order, and silence where it is too little. The canceller learns how far the
// echo lies behind the reference, so nothing is skipped unless the reference would fall behind its own echo.
std::span<const float> AecIntegration::ReadReference(std::size_t count) {
  const std::span<float> played = played_.Take(count);
  const std::size_t buffered = reference_->ring.Size();
  if (buffered > count + kLongestSlip) reference_->ring.Skip(buffered - count);
  const std::size_t used = std::min(buffered, count);
  reference_->ring.Pop(played.first(used));
  std::ranges::fill(played.subspan(used), 0.0F);
  silence_ = used > 0 ? 0 : silence_ + count;
  return played;
}

void AecIntegration::GiveUp(std::unique_lock<std::mutex>& lock, const std::string& error) {
  const std::unique_ptr<IAecProcessor> failed = std::move(processor_);
  const AecAlgorithm algorithm = algorithm_.exchange(AecAlgorithm::None);
  const std::function<void(std::string)> callback = on_hard_failure_;
  lock.unlock();
  Log().error(
      "AecIntegration: hard failure after {} consecutive frame errors (algorithm={}, last_error='{}'); "
      "falling back to passthrough for the rest of the call.",
      kErrorsUntilHardFailure, GetEnumName(algorithm), error);
  if (callback) callback(error);
}

}  // namespace talvo
