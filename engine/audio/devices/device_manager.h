// The machine's sound devices: which there are, who uses them, and the SDK's own virtual microphone and
// speaker among them. No host can reach these on Linux.
//
// A platform derives its manager from IDeviceManager, keeps `devices_` up to date and tells the observer what
// has changed. Linux has only NoOpDeviceManager, which lists nothing and never reports.
//
// GetDevices, GetDefDevName and PrintDevices may be called from any thread. All else is for the SDK thread.
#pragma once

#include <compare>
#include <cstddef>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "audio/devices/audio_device_info.h"

namespace talvo {

// A manager calls these from any thread.
class IDeviceChangeObserver {
 public:
  virtual ~IDeviceChangeObserver() = default;

  // Devices have come or gone.
  virtual void DeviceChangeUpdate() = 0;
  virtual void DefaultDeviceChanged() = 0;
  virtual void AudioSessionChanged(const AudioSessionDetails& details, std::size_t usage_count) = 0;
  virtual void DeviceVisibilityChanged(bool visible, unsigned int) = 0;
};

// Listens to the volume of a device. The platforms that have such listeners define it.
class IVolumeControl;

class IDeviceManager {
 public:
  explicit IDeviceManager(IDeviceChangeObserver& observer) : observer_(observer) {}
  virtual ~IDeviceManager() = default;

  virtual bool Initialize() = 0;

  // ---- The list

  virtual void RefreshAudioDevices() = 0;
  virtual void RefreshDefaultDevices() = 0;
  // Sorted by class. The SDK's own devices are among them.
  std::vector<AudioDeviceInfo> GetDevices() const;
  // "UnKnown" when no device of this type is the default.
  std::string GetDefDevName(AudioDeviceType type) const;
  // Into the log.
  void PrintDevices() const;
  bool IsDeviceCompatible(const std::string& /*name*/, bool) const { return true; }

  // ---- The SDK's own devices

  // Before Initialize, and not again: GetBrandName is read from any thread.
  void SetBrandNames(std::string microphone, std::string speaker);
  const std::string& GetBrandName(AudioDeviceType type) const;
  virtual bool InitializeVirtualDevice(DeviceType type) = 0;
  virtual void DeinitializeVirtualDevice(DeviceType type) = 0;
  virtual void SetTalvoDeviceAsDefault(bool make_default, DeviceType type) = 0;
  virtual void RestoreVisibility(bool /*visible*/) {}

  // ---- Sessions

  virtual void UnsubscribeSession(int /*process_id*/) {}

  // ---- Volume and mute

  virtual void SetVolumeControlMode(bool microphone, bool speaker) = 0;
  virtual bool SetVolume(const std::string& device_id, float level, DeviceType type, bool) = 0;
  virtual bool SetMute(const std::string& device_id, bool muted, DeviceType type) = 0;
  virtual void RegisterVolumeListener(std::shared_ptr<IVolumeControl> listener, const std::string& device_id,
                                      DeviceType type) = 0;
  virtual void DeregisterVolumeListener(std::shared_ptr<IVolumeControl> listener,
                                        const std::string& device_id, DeviceType type) = 0;
  // From all devices.
  virtual void DeregisterVolumeListener(std::shared_ptr<IVolumeControl> listener) = 0;
  void SetMicMuteAllowed(bool allowed);
  void SetSpeakerMuteAllowed(bool allowed);

 protected:
  struct DeviceListenerInfo {
    std::string device_id;
    DeviceType type;

    auto operator<=>(const DeviceListenerInfo&) const = default;
  };

  virtual void OnMicMuteAllowedChanged(bool allowed) = 0;
  virtual void OnSpeakerMuteAllowedChanged(bool allowed) = 0;

  IDeviceChangeObserver& observer_;
  mutable std::mutex mutex_;  // guards devices_
  std::vector<AudioDeviceInfo> devices_;
  bool mic_mute_allowed_ = false;
  bool speaker_mute_allowed_ = false;
  std::string mic_brand_name_ = "Talvo Microphone";
  std::string speaker_brand_name_ = "Talvo Speaker";
  std::map<DeviceListenerInfo, std::vector<std::weak_ptr<IVolumeControl>>> volume_listeners_;
};

// Agrees to everything and does nothing. Tests derive the managers that they play from it.
class NoOpDeviceManager : public IDeviceManager {
 public:
  using IDeviceManager::IDeviceManager;

  bool Initialize() override { return true; }
  void RefreshAudioDevices() override {}
  void RefreshDefaultDevices() override {}
  bool InitializeVirtualDevice(DeviceType) override { return true; }
  void DeinitializeVirtualDevice(DeviceType) override {}
  void SetTalvoDeviceAsDefault(bool, DeviceType) override {}
  void SetVolumeControlMode(bool, bool) override {}
  bool SetVolume(const std::string&, float, DeviceType, bool) override { return true; }
  bool SetMute(const std::string&, bool, DeviceType) override { return true; }
  void RegisterVolumeListener(std::shared_ptr<IVolumeControl>, const std::string&, DeviceType) override {}
  void DeregisterVolumeListener(std::shared_ptr<IVolumeControl>, const std::string&, DeviceType) override {}
  void DeregisterVolumeListener(std::shared_ptr<IVolumeControl>) override {}

 protected:
  void OnMicMuteAllowedChanged(bool) override {}
  void OnSpeakerMuteAllowedChanged(bool) override {}
};

// The platform's manager. The observer outlives it.
std::shared_ptr<IDeviceManager> GetAudioDeviceManager(IDeviceChangeObserver& observer);

}  // namespace talvo
