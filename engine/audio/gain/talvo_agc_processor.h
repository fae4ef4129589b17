// The control loop. It measures the sound in windows of 60 ms and makes one decision for each: down by up to
// 2 % at once when it is about to clip, up by less than 1 % and not more often than every tenth block when the
// agent speaks softly. It never goes below 25 %, and never up beyond 85 %.
//
// A block longer than two windows is never looked at.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "audio/gain/agc_processor.h"
#include "audio/gain/headset_profile.h"
#include "samples/ring.h"

namespace talvo {

class TalvoAGCProcessor final : public IAGCProcessor {
 public:
  TalvoAGCProcessor(std::string device_name, int sample_rate, int channels,
                    std::unique_ptr<VolumeController> volume_controller);

  void ProcessAudio(std::span<const float> samples) override;

 private:
  // The numbers from 0 to 2 are for headsets that need a gentle reduction of loud speech. No platform tells
  // headsets apart.
  enum class HeadsetType : std::int32_t { LastSensitive = 2, Unknown = 10 };
  enum class Intensity { Shouting = 0, Loud = 1, Normal = 2, Quiet = 3 };

  // What one decision rests on.
  struct Reading {
    bool Above(float dbfs) const { return rms > dbfs || peak > dbfs; }

    float rms;  // the mean of the last windows
    float peak;
    float volume;
    float clipping_limit;
    HeadsetdBProfile profile;
  };

  static HeadsetType detectHeadsetType() { return HeadsetType::Unknown; }
  static bool isSpeakerActive(const Reading& now);
  static Intensity analyzeSpeakerIntensity(const Reading& now);
  float getClippingLimitForHeadset(float baseline) const;

  Reading Measure();
  void Decide(const Reading& now);
  bool PreventClipping(const Reading& now, Intensity intensity);
  void CalmLoudSpeech(const Reading& now);
  void BoostQuietSpeech(const Reading& now);
  void FineTuneNormalSpeech(const Reading& now);
  // These two return the new volume in percent, for the log.
  float TurnDown(const Reading& now, float step);
  float TurnUp(const Reading& now, float step);

  const HeadsetType headset_type_ = detectHeadsetType();
  std::vector<float> window_;
  CircularBuffer<float> input_ring_;
  std::deque<float> rms_history_;
  int cooldown_frames_ = 0;  // blocks until the volume may rise again
};

}  // namespace talvo
