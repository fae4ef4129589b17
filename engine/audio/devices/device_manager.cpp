// What the device managers of all platforms share.
#include "audio/devices/device_manager.h"

#include <algorithm>
#include <utility>

#include "common/log.h"

namespace talvo {

// Does the part of a device manager that is the same on every platform: it reads the device list
// and stores the brand names and mute policies. The readers hold mutex_ for their whole run, so a
// platform must take the same lock when it changes devices_. GetDevices sorts only its copy, and
// stably, so devices of one class keep their stored order. The mute setters pass each change on to
// a hook that the platform implements.
std::vector<AudioDeviceInfo> IDeviceManager::GetDevices() const {
  const std::lock_guard lock(mutex_);
  std::vector<AudioDeviceInfo> devices = devices_;
  std::ranges::stable_sort(devices, {}, &AudioDeviceInfo::device_class);
  return devices;
}

std::string IDeviceManager::GetDefDevName(AudioDeviceType type) const {
  const std::lock_guard lock(mutex_);
  for (const AudioDeviceInfo& device : devices_) {
    // The first match wins, should two devices of one type be marked as default.
    if (device.type != type || !device.is_default) continue;
    Log().debug("IDeviceManager::GetDefDevName: Default device is '{}'", device.name);
    return device.name;
  }
  Log().info("IDeviceManager::GetDefDevName: No default device found");
  return "UnKnown";
}

void IDeviceManager::PrintDevices() const {
  const std::lock_guard lock(mutex_);
  // One pass over the list for each type puts the microphones first, whatever the stored order.
  // Within a type that order stays.
  for (const AudioDeviceType type : {AudioDeviceType::Mic, AudioDeviceType::Spk}) {
    for (const AudioDeviceInfo& device : devices_) {
      if (device.type != type) continue;
      Log().info("DevMgr: {} Device: {} '{}' '{}' {} {} {} {} {}",
                 type == AudioDeviceType::Mic ? "Input" : "Output", device.index, device.id, device.name,
                 device.input_channels, device.output_channels, device.sample_rate,
                 GetAudioClassName(device.device_class), device.is_default);
    }
  }
}

void IDeviceManager::SetBrandNames(std::string microphone, std::string speaker) {
  mic_brand_name_ = std::move(microphone);
  speaker_brand_name_ = std::move(speaker);
}

const std::string& IDeviceManager::GetBrandName(AudioDeviceType type) const {
  return type == AudioDeviceType::Mic ? mic_brand_name_ : speaker_brand_name_;
}

void IDeviceManager::SetMicMuteAllowed(bool allowed) {
  // The flag is stored before the hook runs, so an override that reads mic_mute_allowed_ sees the
  // new value.
  mic_mute_allowed_ = allowed;
  Log().info("DevMgr: Mic mute policy set - isMicMuteAllowed: {}", allowed);
  OnMicMuteAllowedChanged(allowed);
}

void IDeviceManager::SetSpeakerMuteAllowed(bool allowed) {
  speaker_mute_allowed_ = allowed;
  Log().info("DevMgr: Speaker mute policy set - isSpeakerMuteAllowed: {}", allowed);
  OnSpeakerMuteAllowedChanged(allowed);
}

}  // namespace talvo
