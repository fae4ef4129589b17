// Frames into the ring, chunks out of it.
#include "pipeline/graph/async_buffered_processor.h"

#include <algorithm>
#include <utility>

namespace talvo::pipeline {

AsyncBufferedProcessor::AsyncBufferedProcessor(std::string thread_name, std::shared_ptr<AudioBufferPool> pool,
                                               const Format& format,
                                               std::unique_ptr<IAudioResampler> resampler)
    : AsyncProcessor(std::move(thread_name)),
      pool_(std::move(pool)),
      format_(format),
      ring_(format.ring_samples),
      resampler_(std::move(resampler)),
      chunk_(format.chunk_samples) {}

// ---- The sender ------------------------------------------------------------------------------------------

bool AsyncBufferedProcessor::OnReceive(AudioFrame&& frame) {
  const std::span<const float> samples = resampler_ ? Resample(frame.Samples()) : frame.Samples();
  (ring_.Push(samples) ? write_pos_ : lost_samples_) += samples.size();
  return ring_.Size() >= format_.chunk_samples;
}

std::span<const float> AsyncBufferedProcessor::Resample(std::span<const float> samples) {
  if (reset_pending_) resampler_->Reset();
  const std::uint32_t from = format_.input_rate != 0 ? format_.input_rate : format_.sample_rate;
  const std::span<float> room =
      resampled_.Take(resampler_->OutputCount(samples.size(), from, format_.sample_rate));
  return room.first(resampler_->Resample(samples, room, from, format_.sample_rate, format_.channels));
}

// The worker may come to it late, and must then keep what has arrived since: it may be the next call's.
void AsyncBufferedProcessor::OnControlReceive(const ControlFrame& frame) {
  if (!frame.Resets()) return;
  reset_pos_ = WritePosition();
  reset_pending_ = true;
}

// ---- The worker ------------------------------------------------------------------------------------------

bool AsyncBufferedProcessor::ProcessIfReady() {
  const std::optional<std::size_t> count = ReadySamples();
  // After the counting, so that no sound that came after a reset is processed before it.
  if (reset_pending_.exchange(false)) {
    Reset();
    return true;
  }
  if (!count) return false;
  BufferHandle output = pool_->Acquire();
  if (!output) return false;  // the sound waits for the next frame's wake-up

  ring_.Pop(std::span(chunk_).first(*count));
  std::ranges::fill(std::span(chunk_).subspan(*count), 0.0F);
  read_pos_ += *count;

  output->samples_.resize(format_.chunk_samples);
  output->sample_rate_ = format_.sample_rate;
  output->channels_ = format_.channels;
  ProcessChunk(chunk_, output->samples_);
  Emit(AudioFrame::Of(std::move(output), Generation()));
  return true;
}

void AsyncBufferedProcessor::Reset() {
  const std::uint64_t kept_from = std::max(read_pos_, reset_pos_.load());
  ring_.Skip(kept_from - read_pos_);
  read_pos_ = kept_from;
  OnReset();
}

// How many samples the next chunk has before its filling, which may be none; nothing while there is no chunk.
std::optional<std::size_t> AsyncBufferedProcessor::ReadySamples() {
  // In this order: a cut that is made in between lies behind all that is counted here.
  const std::uint64_t written = WritePosition();
  const std::optional<std::uint64_t> cut = NextCut();
  if (cut) return std::min<std::uint64_t>(std::max(*cut, read_pos_) - read_pos_, format_.chunk_samples);
  if (written - read_pos_ < format_.chunk_samples) return std::nullopt;
  return format_.chunk_samples;
}

}  // namespace talvo::pipeline
