// The two ends of a host's stream. RawAudioSource turns the host's frames into what a converter takes: mono
// samples at the converter's rate. RawAudioSink turns what comes out into frames for the host again.
//
// Neither ever loses or adds time: what a rate leaves over from one frame counts for the next. A frame that
// comes out can therefore be a few samples longer or shorter than the one that went in.
#pragma once

#include <cstdint>
#include <span>

#include "samples/audio_utils.h"
#include "samples/block_lengths.h"
#include "samples/resampler.h"
#include "talvo/processor.h"

namespace talvo {

struct FrameFormat {
  std::uint32_t sample_rate = 0;
  std::size_t channels = 1;
};

class RawAudioSource {
 public:
  RawAudioSource(FrameFormat host, int converter_rate);

  // Lasts until the next call, or as long as the frame.
  std::span<const float> Convert(const AudioFrame& frame);

 private:
  const FrameFormat host_;
  const std::uint32_t converter_rate_;
  SrcResampler resampler_;
  Scratch mono_, resampled_;
};

class RawAudioSink {
 public:
  RawAudioSink(int converter_rate, FrameFormat host);

  // Room for as much converted sound as a frame of this length lasts. To be filled before Frame().
  std::span<float> Room(std::size_t frame_count);
  // The sound in the room. It lasts until the next call, like the silence.
  AudioFrame Frame();
  // No frame, but samples that a host can play who doesn't look at the count.
  AudioFrame Silence(std::size_t frame_count);

 private:
  const FrameFormat host_;
  const std::uint32_t converter_rate_;
  SrcResampler resampler_;
  BlockLengths lengths_;  // of the host's frames, in converted samples
  std::span<float> room_;
  Scratch converted_, frame_;
};

}  // namespace talvo
