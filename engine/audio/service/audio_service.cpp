// What becomes of the device manager's news, which may come from any thread.
#include "audio/service/audio_service.h"

#include <chrono>
#include <utility>

#include "common/log.h"

namespace talvo {
namespace {

// A headset that is plugged in comes as several devices, one after the other.
constexpr std::chrono::milliseconds kDeviceChangeDelay(250);

}  // namespace

// Brings the device manager's news from whatever thread it comes on to the dispatcher's thread,
// and there passes it to the part it concerns. Device changes are gathered by a debouncer and end
// in one refreshed list for the host; a changed default is first corrected and then treated as a
// device change too. Queued tasks hold a bare pointer to the service, so it must outlive the loop.
// The members are built in the order of their declaration, and enrolment_ needs devices_ before
// it.
AudioService::AudioService(Dispatcher& dispatcher, const AudioServiceSetup& setup, DevicesCallback on_devices,
                           const AudioSessions::Callbacks& on_sessions)
    : dispatcher_(dispatcher),
      on_devices_(std::move(on_devices)),
      devices_(setup.device_manager(*this)),
      device_changes_(dispatcher),
      enrolment_(dispatcher, devices_, setup.audio_element),
      sessions_(dispatcher, setup.session_delays, on_sessions) {}

void AudioService::HandleDeactivation() {
  devices_.HandleDeactivation();
  enrolment_.StopAudioRecorder();
  sessions_.Clear();
}

void AudioService::DeviceChangeUpdate() {
  // The debouncer is used on the dispatcher's thread only, hence the dispatch before the delay.
  dispatcher_.Dispatch([this] { device_changes_.Invoke([this] { ReportDevices(); }, kDeviceChangeDelay); });
}

void AudioService::ReportDevices() {
  // Done even when nobody listens, since the other lists come from the manager too.
  devices_.Manager().RefreshAudioDevices();
  if (!on_devices_) return;
  const std::vector<AudioDevice> devices = devices_.GetAudioDevices();
  Log().info("AudioService::DeviceChangeUpdate size:{}", devices.size());
  on_devices_(devices);
}

void AudioService::DefaultDeviceChanged() {
  dispatcher_.Dispatch([this] {
    devices_.DefaultDeviceChanged();
    DeviceChangeUpdate();
  });
}

void AudioService::AudioSessionChanged(const AudioSessionDetails& details, std::size_t usage_count) {
  // The details are copied, as the caller's reference may be gone when the task runs.
  dispatcher_.Dispatch([this, details, usage_count] {
    Log().info(
        "AudioService::AudioSessionChanged: isMic:{} state:{} processId:{} processName:{} usageCount:{}",
        details.is_mic, GetEnumName(details.state), details.process_id, details.process_name, usage_count);
    if (details.state == AudioDeviceState::Expired) devices_.Manager().UnsubscribeSession(details.process_id);
    sessions_.HandleSessionEvent(details);
  });
}

void AudioService::DeviceVisibilityChanged(bool visible, unsigned int) {
  dispatcher_.Dispatch([this, visible] { devices_.Manager().RestoreVisibility(visible); });
}

}  // namespace talvo
