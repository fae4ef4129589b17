// The recording of a speaker's enrolment: one at a time, for a minute at most. When the minute is over or the
// device is lost it ends by itself, and waits to be fetched.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "audio/service/audio_devices.h"
#include "audio/service/audio_recorder.h"
#include "common/dispatcher.h"

namespace talvo {

enum class SpeakerEnrollmentResult { Started = 0, DeviceNotFound = 1 };

struct RecordedAudio {
  bool ok = false;             // there was a recorder, though it may have got nothing
  std::vector<float> samples;  // at 16 kHz
  std::string device_name;
  int channels = 0;
};

class EnrolmentRecording {
 public:
  EnrolmentRecording(Dispatcher& dispatcher, const AudioDevices& devices, AudioElementFactory create_element)
      : dispatcher_(dispatcher), devices_(devices), create_element_(std::move(create_element)) {}

  // Takes the place of an earlier recording, unless the id is empty.
  SpeakerEnrollmentResult StartAudioRecorder(const std::string& device_id);
  RecordedAudio StopAudioRecorder();

 private:
  void StopImplicitly(unsigned recording, const std::string& reason);

  Dispatcher& dispatcher_;
  const AudioDevices& devices_;
  const AudioElementFactory create_element_;
  unsigned recordings_ = 0;  // so far; the last is the recorder's
  std::string device_name_;
  std::unique_ptr<AudioRecorder> recorder_;
};

}  // namespace talvo
