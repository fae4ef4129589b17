// The machine's sound devices as the SDK uses them: the lists without its own virtual ones, which of these
// are up and the system's defaults, and the physical ones behind them.
//
// Any thread may ask for the two lists. All else is for the SDK thread.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "audio/devices/device_manager.h"

namespace talvo {

class AudioDevices {
 public:
  explicit AudioDevices(std::shared_ptr<IDeviceManager> manager) : manager_(std::move(manager)) {}
  // Gives the system its own defaults back.
  ~AudioDevices();
  AudioDevices(const AudioDevices&) = delete;
  AudioDevices& operator=(const AudioDevices&) = delete;

  // The names are those of the virtual devices.
  void Initialize(const std::string& microphone_name, const std::string& speaker_name);
  IDeviceManager& Manager() const { return *manager_; }

  // ---- Lists

  // For the host: all but those whose name contains that of the virtual device of their type.
  std::vector<AudioDevice> GetAudioDevices() const;
  // For the engine: all but those with the product's name in theirs.
  std::vector<AudioDeviceInfo> GetAudioDeviceInfos() const;
  bool IsDeviceCompatible(const std::string& name, bool is_mic) const;
  // The id itself when no device has it.
  std::string GetDeviceNameFromId(const std::string& id, AudioDeviceType type) const;

  // ---- The virtual devices

  void InitializeVirtualDevice(DeviceType type);
  void DeinitializeVirtualDevice(DeviceType type);
  // Which of them are to be, and to stay, the system's defaults. False takes nothing back.
  void ConfigureDefaultDevices(bool microphone, bool speaker);
  void SetDefaultDevices();
  void DefaultDeviceChanged();
  void UpdateMicMuteAllowed(bool allowed);
  void UpdateSpeakerMuteAllowed(bool allowed);
  // Takes both down.
  void HandleDeactivation();

  // ---- The physical devices in use: set by their ids, given by their names. Empty stands for none.

  void SetCurrentHeadset(const std::string& id);
  void SetCurrentSpeaker(const std::string& id);
  std::string GetCurrentHeadset() const;
  std::string GetCurrentSpeaker() const;

 private:
  // A physical device in use, and what the log calls it.
  struct CurrentDevice {
    const char* title;
    const char* noun;
    AudioDeviceType type;
    std::string name;
  };

  void SetCurrent(CurrentDevice& device, const std::string& id);
  static std::string GetCurrent(const CurrentDevice& device);

  const std::shared_ptr<IDeviceManager> manager_;
  std::set<DeviceType> virtual_devices_;  // those that are up
  bool microphone_is_default_ = false;
  bool speaker_is_default_ = false;
  CurrentDevice headset_{"Headset", "headset", AudioDeviceType::Mic};
  CurrentDevice speaker_{"Speaker", "speaker", AudioDeviceType::Spk};
};

}  // namespace talvo
