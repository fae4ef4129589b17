// A sound that tells how late it is, and whether something is missing: a tone that begins with every second.
//
//   Tone tone(48000, 2);
//   Ear ear(48000, 2);
//   const AudioFrame frame = tone.Next(480);
//   ear.Hear(processor.ProcessFrame(frame), frame.frame_count);
//   std::cout << ear.Gaps() << " gaps, " << ear.DelayMs() << " ms late";
//
// Positions count samples of one channel since the beginning of the stream.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <vector>

#include "talvo/processor.h"

namespace talvo::soak {

class Tone {
 public:
  Tone(std::uint32_t rate, std::size_t channels) : rate_(rate), channels_(channels) {}

  AudioFrame Next(std::size_t frame_count) {
    samples_.resize(frame_count * channels_);
    for (std::size_t i = 0; i < samples_.size(); ++i) {
      const double second = static_cast<double>((position_ + i / channels_) % rate_) / rate_;
      samples_[i] =
          second < 0.7 ? static_cast<float>(0.3 * std::sin(2 * std::numbers::pi * 1000 * second)) : 0;
    }
    position_ += frame_count;
    return {.samples = samples_.data(), .frame_count = frame_count};
  }

 private:
  const std::uint32_t rate_;
  const std::size_t channels_;
  std::uint64_t position_ = 0;
  std::vector<float> samples_;
};

// Takes what came back on one thread; any thread may ask.
class Ear {
 public:
  Ear(std::uint32_t rate, std::size_t channels) : rate_(rate), channels_(channels) {}

  // `asked` is the length of the frame that went in. The host plays what it gets as soon as it can.
  void Hear(const AudioFrame& frame, std::size_t asked) {
    played_ = std::max(played_, position_);
    for (std::size_t i = 0; i < frame.frame_count; ++i, ++played_) {
      if (std::abs(frame.samples[i * channels_]) > 0.1F) HearTone();
    }
    position_ += asked;
    const bool silent_for_long = position_ > last_tone_ + rate_;
    if (silent_for_long || (frame.frame_count == 0 && delay_ms_ > 0)) {
      ++gaps_;
      last_tone_ = position_;
    }
  }

  // Frames that came back empty after the first tone, breaks in a tone, and seconds without any.
  int Gaps() const { return gaps_; }
  // Of the last tone.
  double DelayMs() const { return delay_ms_; }

 private:
  void HearTone() {
    const std::uint64_t silence = played_ - last_tone_;
    if (silence > rate_ / 5 || delay_ms_ == 0) {
      delay_ms_ = 1000.0 * static_cast<double>(played_ % rate_) / rate_;
    } else if (silence > rate_ / 300) {  // a few periods
      ++gaps_;
    }
    last_tone_ = played_;
  }

  const std::uint32_t rate_;
  const std::size_t channels_;
  std::uint64_t position_ = 0;  // of the microphone
  std::uint64_t played_ = 0;
  std::uint64_t last_tone_ = 0;
  std::atomic<int> gaps_ = 0;
  std::atomic<double> delay_ms_ = 0;
};

}  // namespace talvo::soak
