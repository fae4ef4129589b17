// Runs on the sink's thread.
#include "audio/echo/speaker_reference.h"

#include "common/log.h"

namespace talvo {
namespace {

// Takes each block that the sink plays, brings it to kRate and pushes it into the ring shared with
// the reader. The resampler is kept from block to block and replaced when the device names another
// rate. A block that the ring refuses is added to the dropped count and not tried again.
constexpr int kRate = SpeakerReferenceBuffer::kRate;

// A resampler that fails once fails for every block.
constexpr std::size_t kFailuresPerLine = 200;
std::atomic<std::size_t> resample_failures = 0;

}  // namespace

void SpeakerRefObserver::OnAudioBuffer(std::span<const float> samples, std::uint32_t sample_rate) {
  if (samples.empty() || !buffer_) return;
  EnsureResampler(sample_rate);
  // Until a block has named a rate there is no resampler, and the samples go in as they came.
  const std::span<const float> reference = resampler_ ? resampler_->Convert(samples) : samples;
  // The samples are not empty here, so an empty reference means that a resampler exists and may be
  // asked below. The count before the increment decides: failures 1, 201 and 401 write a line.
  if (reference.empty() && resample_failures++ % kFailuresPerLine == 0)
    Log().warn("SpeakerRefObserver: resample failed ({}->{}, in={} out={})", device_rate_, kRate,
               samples.size(), resampler_->OutputCount(samples.size()));
  if (!buffer_->ring.Push(reference)) buffer_->dropped += reference.size();
}

void SpeakerRefObserver::EnsureResampler(std::uint32_t sample_rate) {
  if (sample_rate == 0 || sample_rate == device_rate_) return;
  resampler_.emplace(static_cast<int>(sample_rate), kRate);
  device_rate_ = sample_rate;
  if (sample_rate == kRate) {
    Log().info("SpeakerRefObserver: device rate matches AEC rate ({}Hz), passthrough", kRate);
  } else {
    Log().info("SpeakerRefObserver: resampler built {}Hz -> {}Hz", sample_rate, kRate);
  }
}

}  // namespace talvo
