// Lays translated speech over the speaker's own voice.
//
// Two mono streams go in: "hi", the translation, which comes and goes, and "lo", the voice, which is always
// heard and turned down while hi speaks. Lo is the clock: there is a mixed sample for every sample of lo, and
// a late translation never holds the voice back. When hi stops coming in the middle of speech, the last
// stretch of it is played again while it fades out.
//
// One thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "samples/audio_utils.h"
#include "samples/ring.h"
#include "talvo/processor.h"

namespace talvo {

struct AudioCrossfadeMixerConfig : CrossfadeMixerConfig {
  std::int32_t sample_rate = 0;   // of both streams
  std::int32_t swap_streams = 0;  // 0: stream 1 is hi and stream 2 is lo; else the other way round
};

class AudioCrossfadeMixer {
 public:
  // Settings out of range are clamped, with a warning.
  explicit AudioCrossfadeMixer(const AudioCrossfadeMixerConfig& config);

  // False when the samples don't fit; nothing is taken then. There is room for two seconds.
  bool PushStream1(std::span<const float> samples) { return stream1_.Push(samples); }
  bool PushStream2(std::span<const float> samples) { return stream2_.Push(samples); }
  // False while there is not enough of lo; nothing is written then.
  bool GetMixed(std::span<float> out);
  void Reset();

 private:
  // The last samples of hi, and how far they have been played again.
  struct Tail {
    void Record(std::span<const float> samples);
    void Play();  // from the oldest sample, unless it plays already
    float Next();

    std::vector<float> samples;
    std::size_t end = 0;  // where the next sample goes
    std::size_t count = 0;
    bool playing = false;
    // What is to be played next, and how many from there on.
    std::size_t next = 0, remaining = 0;
  };

  void FollowHi(std::span<const float> hi);
  void FollowSilence(std::size_t count);
  void Mix(bool hi_present, std::span<const float> hi, std::span<const float> lo, std::span<float> out);
  void LogState();

  const AudioCrossfadeMixerConfig config_;
  const float step_up_, step_down_;  // of the weight, per sample
  const std::size_t debounce_samples_;
  const bool diagnostics_;
  SPSCRingBuffer<float> stream1_, stream2_;
  SPSCRingBuffer<float>& hi_;
  SPSCRingBuffer<float>& lo_;
  Scratch hi_scratch_, lo_scratch_;
  Tail tail_;

  float weight_ = 0;  // how much of hi is heard, from 0 to 1
  bool fading_down_ = false;
  bool hi_active_ = false;           // the last block of hi was speech
  std::size_t silence_samples_ = 0;  // of hi since it was last active
  int calls_ = 0;
};

}  // namespace talvo
