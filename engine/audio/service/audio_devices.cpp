// What is asked of the device manager, and the little that is remembered beside it.
#include "audio/service/audio_devices.h"

#include <utility>

#include "common/log.h"
#include "common/strings.h"

namespace talvo {

// Hands requests on to the device manager and keeps what the manager isn't asked for: which
// virtual devices are up, which of them should be the system's defaults, and the names of the
// physical devices in use. The two default flags are set by ConfigureDefaultDevices and applied
// again whenever the system's default changes. Clearing a flag only ends that; the defaults are
// given back here, on destruction, whatever the flags say. Nothing is locked, so the remembered
// state belongs to one thread.
AudioDevices::~AudioDevices() {
  manager_->SetTalvoDeviceAsDefault(false, DeviceType::Microphone);
  manager_->SetTalvoDeviceAsDefault(false, DeviceType::Speaker);
}

void AudioDevices::Initialize(const std::string& microphone_name, const std::string& speaker_name) {
  Log().info("AudioService brand device names mic:'{}' speaker:'{}'", microphone_name, speaker_name);
  // GetAudioDevices compares against these names, so they have to be in place before the lists are
  // of use.
  manager_->SetBrandNames(microphone_name, speaker_name);
  manager_->Initialize();
  manager_->PrintDevices();
}

// ---- Lists -----------------------------------------------------------------------------------------------

std::vector<AudioDevice> AudioDevices::GetAudioDevices() const {
  std::vector<AudioDevice> devices;
  for (const AudioDeviceInfo& device : manager_->GetDevices()) {
    // Case matters here, and only the brand name of the device's own type counts: a microphone
    // that bears the speaker's brand name stays in the list. An empty brand name would be found in
    // every name and hide all devices of its type.
    if (device.name.find(manager_->GetBrandName(device.type)) == std::string::npos)
      devices.push_back(device.ToAudioDevice());
  }
  return devices;
}

std::vector<AudioDeviceInfo> AudioDevices::GetAudioDeviceInfos() const {
  std::vector<AudioDeviceInfo> devices = manager_->GetDevices();
  // Unlike the list above, this one looks for a fixed word in any case and whatever the type, on a
  // lowered copy so that the returned name keeps its spelling.
  std::erase_if(devices, [](const AudioDeviceInfo& device) {
    std::string name = device.name;
    ToLower(name);
    return name.find("talvo") != std::string::npos;
  });
  return devices;
}

bool AudioDevices::IsDeviceCompatible(const std::string& name, bool is_mic) const {
  // With no devices at all the answer is false, without asking the manager.
  return !manager_->GetDevices().empty() && manager_->IsDeviceCompatible(name, is_mic);
}

std::string AudioDevices::GetDeviceNameFromId(const std::string& id, AudioDeviceType type) const {
  for (const AudioDeviceInfo& device : manager_->GetDevices()) {
    // Both must match: an id that belongs to a device of the other type counts as not found.
    if (device.id == id && device.type == type) return device.name;
  }
  return id;
}

// ---- The virtual devices ---------------------------------------------------------------------------------

void AudioDevices::InitializeVirtualDevice(DeviceType type) {
  // The set lets only the first of repeated calls through to the manager, and the erase below does
  // the same for taking down.
  if (virtual_devices_.insert(type).second) manager_->InitializeVirtualDevice(type);
}

void AudioDevices::DeinitializeVirtualDevice(DeviceType type) {
  if (virtual_devices_.erase(type) > 0) manager_->DeinitializeVirtualDevice(type);
}

void AudioDevices::ConfigureDefaultDevices(bool microphone, bool speaker) {
  microphone_is_default_ = microphone;
  speaker_is_default_ = speaker;
  SetDefaultDevices();
}

void AudioDevices::SetDefaultDevices() {
  if (microphone_is_default_) manager_->SetTalvoDeviceAsDefault(true, DeviceType::Microphone);
  if (speaker_is_default_) manager_->SetTalvoDeviceAsDefault(true, DeviceType::Speaker);
}

void AudioDevices::DefaultDeviceChanged() {
  // The manager learns of the new defaults first; then the wanted virtual devices are put back in
  // their place.
  manager_->RefreshDefaultDevices();
  Log().info("AudioService::DefaultDeviceChanged Talvo Mic default ? {}, Talvo Speaker default ? {}",
             microphone_is_default_, speaker_is_default_);
  SetDefaultDevices();
}

void AudioDevices::UpdateMicMuteAllowed(bool allowed) {
  Log().info("AudioService: UpdateMicMuteAllowed isMicMuteAllowed: {}", allowed);
  manager_->SetMicMuteAllowed(allowed);
}

void AudioDevices::UpdateSpeakerMuteAllowed(bool allowed) {
  Log().info("AudioService: UpdateSpeakerMuteAllowed isSpeakerMuteAllowed: {}", allowed);
  manager_->SetSpeakerMuteAllowed(allowed);
}

void AudioDevices::HandleDeactivation() {
  // Comes first so that a later change of the default can't make a device the default again after
  // it has been taken down.
  ConfigureDefaultDevices(/*microphone=*/false, /*speaker=*/false);
  DeinitializeVirtualDevice(DeviceType::Microphone);
  DeinitializeVirtualDevice(DeviceType::Speaker);
}

// ---- The physical devices in use -------------------------------------------------------------------------

void AudioDevices::SetCurrentHeadset(const std::string& id) {
  SetCurrent(headset_, id);
}

void AudioDevices::SetCurrentSpeaker(const std::string& id) {
  SetCurrent(speaker_, id);
}

std::string AudioDevices::GetCurrentHeadset() const {
  return GetCurrent(headset_);
}

std::string AudioDevices::GetCurrentSpeaker() const {
  return GetCurrent(speaker_);
}

void AudioDevices::SetCurrent(CurrentDevice& device, const std::string& id) {
  if (id.empty()) {
    device.name.clear();
    Log().info("AudioService::SetCurrent{}: Cleared stored {}", device.title, device.noun);
  } else if (std::string name = GetDeviceNameFromId(id, device.type); !name.empty()) {
    // An id that no device has is stored as the name, since GetDeviceNameFromId gives it back
    // unchanged.
    device.name = std::move(name);
    Log().info("AudioService::SetCurrent{}: Set to '{}'", device.title, device.name);
  } else {
    // Reached only when a device has the id but an empty name. The earlier name stays.
    Log().warn("AudioService::SetCurrent{}: Device ID '{}' not found", device.title, id);
  }
}

std::string AudioDevices::GetCurrent(const CurrentDevice& device) {
  if (!device.name.empty())
    Log().info("AudioService::GetCurrent{}: Returning stored {} '{}'", device.title, device.noun,
               device.name);
  return device.name;
}

}  // namespace talvo
