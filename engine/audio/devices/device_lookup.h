// Finds the device that a stream is to be opened on. Linux has no device back-end, so nothing is found there.
#pragma once

#include <string>
#include <vector>

#include "audio/devices/audio_device_info.h"

namespace talvo::AudioUtils {

// These three throw AudioEngineException when there is no such device.
AudioDeviceInfo GetDevice(AudioDeviceType type, const std::string& name);
AudioDeviceInfo GetInputDevice(const std::string& name);
AudioDeviceInfo GetOutputDevice(const std::string& name);

// The empty name stands for the system's default, which always counts as there.
bool DeviceExist(bool input, const std::string& name);
std::vector<AudioDeviceInfo> GetDevices(AudioDeviceType type);

}  // namespace talvo::AudioUtils
