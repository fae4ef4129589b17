// First the channels, then the rate.
#include "pipeline/graph/resampler_processor.h"

#include <cstddef>
#include <utility>

namespace talvo::pipeline {

ResamplerProcessor::ResamplerProcessor(std::shared_ptr<AudioBufferPool> pool,
                                       std::unique_ptr<IAudioResampler> resampler, std::uint32_t target_rate,
                                       std::uint32_t target_channels)
    : pool_(std::move(pool)),
      resampler_(std::move(resampler)),
      target_rate_(target_rate),
      target_channels_(target_channels) {}

// MixChannels() and ConvertRate() hand on views, either of the frame's own samples or of a scratch
// buffer that the next frame overwrites. The result is therefore copied into a pool buffer before
// it is emitted.
void ResamplerProcessor::On(AudioFrame&& frame) {
  if (IsOutdated(frame)) return;
  // Sound that already fits goes on as it is, with no copy and no buffer from the pool.
  if (frame.channels_ == target_channels_ && frame.sample_rate_ == target_rate_)
    return Emit(std::move(frame));

  const std::optional<std::span<const float>> mixed = MixChannels(frame);
  if (!mixed) return;
  const std::span<const float> samples = ConvertRate(*mixed, frame);
  // Taken only after the conversion, so the resampler has followed the stream even when the pool
  // is empty and this frame is dropped.
  BufferHandle buffer = pool_->Acquire();
  if (!buffer) return;
  buffer->samples_.assign(samples.begin(), samples.end());
  buffer->sample_rate_ = target_rate_;
  buffer->channels_ = target_channels_;

  AudioFrame converted = AudioFrame::Of(std::move(buffer), frame.generation_);
  // The new frame gets only the buffer and the generation from Of(), so the tag and the start time
  // have to be carried over by hand.
  converted.tag_ = std::move(frame.tag_);
  converted.start_time_ = frame.start_time_;
  Emit(std::move(converted));
}

void ResamplerProcessor::OnControl(const ControlFrame& frame) {
  // Commands that don't reset leave the resampler's state alone, and the stream goes on through
  // them.
  if (frame.Resets()) resampler_->Reset();
}

std::optional<std::span<const float>> ResamplerProcessor::MixChannels(const AudioFrame& frame) {
  const std::span<const float> in = frame.Samples();
  if (frame.channels_ == target_channels_) return in;
  if (frame.channels_ == 2 && target_channels_ == 1) {
    // Rounds down, so a last sample without a partner is left out: 1, 3, 5, 7, 9 become 2 and 6.
    const std::span<float> mono = mix_buffer_.Take(in.size() / 2);
    for (std::size_t i = 0; i < mono.size(); ++i) mono[i] = (in[2 * i] + in[2 * i + 1]) * 0.5F;
    return mono;
  }
  if (frame.channels_ == 1 && target_channels_ == 2) {
    const std::span<float> stereo = mix_buffer_.Take(in.size() * 2);
    // Each sample serves two neighbouring places: 1, 2 become 1, 1, 2, 2.
    for (std::size_t i = 0; i < stereo.size(); ++i) stereo[i] = in[i / 2];
    return stereo;
  }
  // Differs from an empty span, which would still be converted and emitted as a frame.
  return std::nullopt;
}

std::span<const float> ResamplerProcessor::ConvertRate(std::span<const float> samples,
                                                       const AudioFrame& frame) {
  if (frame.sample_rate_ == target_rate_) return samples;
  // A segment of speech doesn't go on where the frame before it ended.
  if (frame.HasStartTime()) resampler_->Reset();
  const std::span<float> room =
      resample_buffer_.Take(resampler_->OutputCount(samples.size(), frame.sample_rate_, target_rate_));
  // OutputCount() only sizes the room. What counts is the number that Resample() returns, and the
  // rest of the room is cut off. The channels are already the target's, as mixing came first.
  return room.first(resampler_->Resample(samples, room, frame.sample_rate_, target_rate_, target_channels_));
}

}  // namespace talvo::pipeline
