// A recorder for each enrolment, stopped on the SDK thread.
#include "audio/service/enrolment_recording.h"

#include <utility>

#include "common/log.h"

namespace talvo {
namespace {

// Each start makes a new recorder under the next number. Its errors come back through the
// dispatcher with that number, and those of an earlier recording are dropped. A recorder that was
// stopped this way stays in place until StopAudioRecorder takes it out and hands over its samples.
constexpr unsigned kMaxSeconds = 60;

}  // namespace

SpeakerEnrollmentResult EnrolmentRecording::StartAudioRecorder(const std::string& device_id) {
  if (device_id.empty()) return SpeakerEnrollmentResult::DeviceNotFound;
  const auto on_error = [this, recording = ++recordings_](const std::string& reason) {
    dispatcher_.Post([this, recording, reason] { StopImplicitly(recording, reason); });
  };
  // The assignment destroys an earlier recorder, with whatever it held, before the new one starts.
  recorder_ = std::make_unique<AudioRecorder>(create_element_, device_id, kMaxSeconds, on_error);
  device_name_ = devices_.GetDeviceNameFromId(device_id, AudioDeviceType::Mic);
  // A recorder that fails to start is kept, so the next stop still returns ok, with this device's
  // name.
  if (recorder_->Start()) return SpeakerEnrollmentResult::Started;
  Log().error("AudioService::StartAudioRecorder: Failed to start audio recorder");
  return SpeakerEnrollmentResult::DeviceNotFound;
}

RecordedAudio EnrolmentRecording::StopAudioRecorder() {
  // Leaves recorder_ null, so a stop that is still posted finds nothing to do.
  const std::unique_ptr<AudioRecorder> recorder = std::move(recorder_);
  if (!recorder) {
    Log().info("AudioService::StopAudioRecorder: Audio recorder not available");
    return {};
  }
  recorder->Stop();
  return {.ok = true, .samples = recorder->TakeSamples(), .device_name = device_name_, .channels = 1};
}

// The reason may arrive when the next recording has begun, which it must not end.
void EnrolmentRecording::StopImplicitly(unsigned recording, const std::string& reason) {
  if (recording != recordings_ || !recorder_) return;
  Log().info("AudioService: Implicit Recorder Stop, Reason: {}", reason);
  recorder_->Stop();
}

}  // namespace talvo
