// The machine's sound devices and the programs that use them. No host can reach them on Linux: the lists are
// empty there, and nothing can be recorded.
//
// The service hears the device manager's news, brings it to the SDK thread, and hands out the three parts
// that it concerns:
//
//   AudioService audio(dispatcher, {}, on_devices, {.call_track = ...});
//   audio.Devices().Initialize("Talvo Microphone", "Talvo Speaker");
//   audio.Sessions().Calls().SetCallTrackingEnabled(true);
//   audio.Enrolment().StartAudioRecorder(device_id);
//
// It lives on the dispatcher's thread, where its callbacks run too, and is destroyed after the loop has ended.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <vector>

#include "audio/devices/device_manager.h"
#include "audio/service/audio_devices.h"
#include "audio/service/audio_sessions.h"
#include "audio/service/enrolment_recording.h"
#include "common/dispatcher.h"
#include "common/timers.h"

namespace talvo {

using DeviceManagerFactory = std::function<std::shared_ptr<IDeviceManager>(IDeviceChangeObserver&)>;

// What tests change.
struct AudioServiceSetup {
  DeviceManagerFactory device_manager = GetAudioDeviceManager;
  AudioElementFactory audio_element = GetAudioElement;
  SessionDelays session_delays;
};

class AudioService final : public IDeviceChangeObserver {
 public:
  using DevicesCallback = std::function<void(const std::vector<AudioDevice>&)>;  // the list has changed

  AudioService(Dispatcher& dispatcher, const AudioServiceSetup& setup, DevicesCallback on_devices,
               const AudioSessions::Callbacks& on_sessions);

  AudioDevices& Devices() { return devices_; }
  AudioSessions& Sessions() { return sessions_; }
  EnrolmentRecording& Enrolment() { return enrolment_; }

  // The user has logged out: the virtual devices go, and with them every session and a recording.
  void HandleDeactivation();

  // ---- IDeviceChangeObserver
  void DeviceChangeUpdate() override;
  void DefaultDeviceChanged() override;
  void AudioSessionChanged(const AudioSessionDetails& details, std::size_t usage_count) override;
  void DeviceVisibilityChanged(bool visible, unsigned int) override;

 private:
  void ReportDevices();

  Dispatcher& dispatcher_;
  const DevicesCallback on_devices_;
  AudioDevices devices_;
  Debouncer device_changes_;
  EnrolmentRecording enrolment_;
  AudioSessions sessions_;
};

}  // namespace talvo
