// The rate is changed where there is one channel only: after they are joined, before they are spread.
#include "audio/frames/raw_audio_stream.h"

#include <algorithm>

namespace talvo {

// Carries sound between a host's interleaved frames and a converter's mono samples, resampling
// only where the two rates differ. Going in, Convert joins the channels and then changes the rate.
// Coming out, Room hands over a buffer to fill and remembers it in room_; Frame then reads room_,
// changes the rate and spreads the result over the channels, so the two calls take turns.
RawAudioSource::RawAudioSource(FrameFormat host, int converter_rate)
    : host_(host), converter_rate_(static_cast<std::uint32_t>(converter_rate)) {}

std::span<const float> RawAudioSource::Convert(const AudioFrame& frame) {
  const std::span<const float> mono =
      AudioUtils::ToMono({frame.samples, frame.frame_count * host_.channels}, host_.channels, mono_);
  if (host_.sample_rate == converter_rate_) return mono;
  const std::span<float> resampled =
      resampled_.Take(resampler_.OutputCount(mono.size(), host_.sample_rate, converter_rate_));
  return resampled.first(resampler_.Resample(mono, resampled, host_.sample_rate, converter_rate_, 1));
}

RawAudioSink::RawAudioSink(int converter_rate, FrameFormat host)
    : host_(host),
      converter_rate_(static_cast<std::uint32_t>(converter_rate)),
      lengths_(host.sample_rate, converter_rate_) {}

std::span<float> RawAudioSink::Room(std::size_t frame_count) {
  return room_ = converted_.Take(lengths_.Next(frame_count));
}

AudioFrame RawAudioSink::Frame() {
  const std::size_t most = resampler_.OutputCount(room_.size(), converter_rate_, host_.sample_rate);
  const std::span<float> frame = frame_.Take(most * host_.channels);
  std::size_t count = room_.size();
  if (host_.sample_rate == converter_rate_) {
    std::ranges::copy(room_, frame.begin());
  } else {
    count = resampler_.Resample(room_, frame.first(most), converter_rate_, host_.sample_rate, 1);
  }
  // From one channel to all, from the end on, so that nothing is overwritten too early.
  if (host_.channels > 1) {
    // Sample i moves to the slots from i * channels on, none of which lies before i, so samples
    // still waiting stay intact. With two channels, sample 2 goes to slots 4 and 5, then sample 1
    // to 2 and 3.
    for (std::size_t i = count; i-- > 0;)
      std::ranges::fill(frame.subspan(i * host_.channels, host_.channels), float{frame[i]});
  }
  return {.samples = frame.data(), .frame_count = count};
}

AudioFrame RawAudioSink::Silence(std::size_t frame_count) {
  const std::span<float> silence = frame_.Take(frame_count * host_.channels);
  std::ranges::fill(silence, 0.0F);
  return {.samples = silence.data(), .frame_count = 0};
}

}  // namespace talvo
