// Both classes cover the same call of libsamplerate.
#include "samples/resampler.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "common/log.h"

namespace talvo {
namespace {

// Converts what fits and returns the number of frames that came out, or a negative error of libsamplerate.
long Process(SRC_STATE* state, std::span<const float> in, std::span<float> out, std::size_t channels,
             double ratio) {
  // The zeros leave end_of_input at 0, so libsamplerate takes the stream as going on and keeps the
  // end of the block in its filter.
  SRC_DATA data{};
  data.data_in = in.data();
  // libsamplerate counts frames, one sample for each channel: 960 stereo samples are 480 frames.
  // An incomplete frame at the end is left out.
  data.input_frames = static_cast<long>(in.size() / channels);
  data.data_out = out.data();
  data.output_frames = static_cast<long>(out.size() / channels);
  data.src_ratio = ratio;
  const int error = src_process(state, &data);
  // The error codes are positive, so the minus sign tells them from a count. Zero frames is a
  // valid result while the filter fills.
  return error == 0 ? data.output_frames_gen : -error;
}

}  // namespace

std::size_t SrcResampler::Resample(std::span<const float> in, std::span<float> out, std::uint32_t in_rate,
                                   std::uint32_t out_rate, std::uint32_t channels) {
  // HasStateFor comes last, so that bad arguments neither make a state nor replace the one in use.
  // Process divides by the channels, which must not be zero there.
  if (in.empty() || in_rate == 0 || out_rate == 0 || channels == 0 || !HasStateFor(channels)) return 0;
  // The ratio goes along with each call, so other rates need no new state.
  const long frames = Process(state_.get(), in, out, channels, static_cast<double>(out_rate) / in_rate);
  if (frames < 0) {
    Log().error("SrcResampler::Resample error: {}", src_strerror(static_cast<int>(-frames)));
    return 0;
  }
  return static_cast<std::size_t>(frames) * channels;
}

void SrcResampler::Reset() {
  // Before the first Resample there is no state, and nothing to forget.
  if (state_) src_reset(state_.get());
}

std::size_t SrcResampler::OutputCount(std::size_t in_samples, std::uint32_t in_rate,
                                      std::uint32_t out_rate) const {
  if (in_rate == 0 || out_rate == 0) return 0;
  const double exact = static_cast<double>(in_samples) * (static_cast<double>(out_rate) / in_rate);
  // Rounded up, and one more: 960 samples from 16000 to 48000 make 2880, and this says 2881.
  return static_cast<std::size_t>(std::ceil(exact)) + 1;
}

bool SrcResampler::HasStateFor(std::uint32_t channels) {
  // The state holds the filter's memory of the stream. It is kept while the channel count stays
  // the same; another count starts a new stream.
  if (state_ && channels_ == channels) return true;
  int error = 0;
  state_.reset(src_new(converter_type_, static_cast<int>(channels), &error));
  // Set even when src_new failed. The empty state_ makes the next call try again all the same.
  channels_ = channels;
  if (!state_) Log().error("SrcResampler::EnsureState src_new failed: {}", src_strerror(error));
  return state_ != nullptr;
}

AudioResampler::AudioResampler(int in_rate, int in_channels, int out_rate, int out_channels,
                               int converter_type)
    : channels_(static_cast<std::size_t>(in_channels)), ratio_(static_cast<double>(out_rate) / in_rate) {
  // A libsamplerate state has one channel count for both sides; it can't mix channels.
  if (in_channels != out_channels) {
    constexpr const char* kMessage = "AudioResampler: Input and output channels must be the same";
    Log().error(kMessage);
    throw std::invalid_argument(kMessage);
  }
  int error = 0;
  state_.reset(src_new(converter_type, in_channels, &error));
  if (!state_) {
    Log().error("AudioResampler: Failed to create resampler state err:{} errStr:{}", error,
                src_strerror(error));
    throw std::runtime_error(src_strerror(error));
  }
}

bool AudioResampler::Resample(std::span<const float> in, std::span<float> out) {
  const std::size_t in_frames = in.size() / channels_, out_frames = out.size() / channels_;
  const double expected = std::round(static_cast<double>(in_frames) * ratio_);
  // One frame either way is allowed, because a caller may spread a fraction over its blocks: 512
  // frames from 48000 to 16000 make 170.67, rounded to 171, so 170 to 172 pass. A refusal comes
  // before Process, so the stream hasn't moved on.
  if (std::abs(static_cast<double>(out_frames) - expected) > 1) {
    Log().error("AudioResampler: out_num_samples:{} does not match resampled_frames={}", out.size(),
                expected);
    return false;
  }
  const long frames = Process(state_.get(), in, out, channels_, ratio_);
  if (frames < 0) {
    const int error = static_cast<int>(-frames);
    Log().error("AudioResampler: Failed to resample audio err:{} errStr:{}", error, src_strerror(error));
    return false;
  }
  // The filter may hold frames back, above all at the start. If 300 of 320 mono frames come out,
  // the last 20 become zeros rather than keep what the caller had there.
  std::ranges::fill(out.subspan(static_cast<std::size_t>(frames) * channels_), 0.0F);
  return true;
}

}  // namespace talvo
