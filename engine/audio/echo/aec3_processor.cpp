// Cuts blocks into frames and puts frames together into blocks.
#include "audio/echo/aec3_processor.h"

#include <algorithm>

#include "common/log.h"

namespace talvo {
namespace {

// Adds the samples to `frame`, and calls `on_full` and empties it each time that it is complete.
template <typename OnFull>
void Accumulate(std::span<const float> samples, std::vector<float>& frame, std::size_t frame_size,
                OnFull on_full) {
  // Each round takes what still fits into the frame. With a frame size of 480, 200 samples waiting
  // and 700 new ones, the first piece is 280 and completes the frame; the second is 420 and waits
  // for the next call.
  while (!samples.empty()) {
    const std::span<const float> piece = samples.first(std::min(samples.size(), frame_size - frame.size()));
    frame.insert(frame.end(), piece.begin(), piece.end());
    samples = samples.subspan(piece.size());
    // A piece that leaves the frame short has used up the samples, so the rest stays in `frame`
    // for the next call.
    if (frame.size() < frame_size) return;
    on_full();
    frame.clear();
  }
}

// The span points into the queue and holds only until the queue moves its memory or loses samples
// from its front.
std::span<float> Extend(std::vector<float>& queue, std::size_t count) {
  queue.resize(queue.size() + count);
  return std::span(queue).last(count);
}

// Takes `count` samples from the front; `out` gets as many of them as it has room for.
void HandBack(std::vector<float>& queue, std::size_t count, std::span<float> out) {
  // An empty `out` gets nothing, but the samples are erased all the same. That keeps linear_ as
  // long as processed_ when nobody wants the linear sound.
  std::copy_n(queue.begin(), std::min(count, out.size()), out.begin());
  queue.erase(queue.begin(), queue.begin() + static_cast<std::ptrdiff_t>(count));
}

}  // namespace

Aec3Processor::Aec3Processor(int sample_rate, int channels, AecLevel level)
    : frame_size_(Aec3Frames::FrameSize(sample_rate)) {
  Log().info("Aec3Processor: creating AEC3 at {}Hz {}ch frameSize={} level={}", sample_rate, channels,
             frame_size_, GetEnumName(level));
  // Both checks return before frames_ is made, so IsValid() is false and the other methods return
  // at once. The rate must be checked first, as the library ends the process for a wrong one.
  if (!Aec3Frames::Supports(sample_rate)) {
    Log().error(
        "Aec3Processor: unsupported sample rate {}Hz (supported: 16000/32000/48000); leaving processor "
        "invalid — caller must check IsValid()",
        sample_rate);
    return;
  }
  if (channels != 1) {
    Log().error("Aec3Processor: unsupported channel count {} (supported: 1); leaving processor invalid",
                channels);
    return;
  }
  render_.reserve(frame_size_);
  capture_.reserve(frame_size_);
  frames_.emplace(sample_rate, level);
  Log().info("Aec3Processor: AEC3 initialized successfully");
}

Aec3Processor::~Aec3Processor() {
  Log().info("Aec3Processor: destroyed");
}

void Aec3Processor::AnalyzeRender(std::span<const float> samples) {
  if (!frames_) return;
  Accumulate(samples, render_, frame_size_, [&] { frames_->ProcessRenderFrame(render_); });
}

void Aec3Processor::ProcessCaptureWithLinear(std::span<float> samples, std::span<float> linear_out) {
  if (!frames_) return;
  // Between calls capture_ and processed_ together hold less than a frame, so this room is enough
  // and the spans from Extend stay valid.
  processed_.reserve(samples.size() + frame_size_);
  linear_.reserve(samples.size() + frame_size_);
  Accumulate(samples, capture_, frame_size_, [&] {
    const std::span<float> out = Extend(processed_, frame_size_);
    const std::span<float> linear = Extend(linear_, frame_size_);
    frames_->ProcessCaptureFrame(capture_, out, linear_out.empty() ? std::span<float>() : linear);
  });
  // At 48 kHz, the first block of 320 makes no frame, so `ready` is 0 and the block keeps its
  // input. The second completes a frame of 480: 320 samples go back and 160 wait.
  const std::size_t ready = std::min(samples.size(), processed_.size());
  HandBack(processed_, ready, samples);
  HandBack(linear_, ready, linear_out);
}

}  // namespace talvo
