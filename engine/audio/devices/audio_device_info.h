// A sound device as the platform lists it, and a program's use of one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "common/enums.h"
#include "talvo/audio_events.h"

namespace talvo {

// The numbers are those of DeviceType.
enum class AudioDeviceType { Mic = 0, Spk = 1 };

template <>
inline constexpr EnumNames kEnumNames<AudioDeviceType>{{"Mic"}, "Spk"};

constexpr std::string_view GetAudioTypeName(AudioDeviceType type) {
  return GetEnumName(type);
}

// How a device is connected. Lists of devices are in this order.
enum class AudioDeviceClass { USB = 0, Bluetooth = 1, Other = 2, HDMI = 3, Virtual = 4 };

template <>
inline constexpr EnumNames kEnumNames<AudioDeviceClass>{{"USB", "Bluetooth", "Other", "HDMI", "Virtual"},
                                                        "Other"};

constexpr std::string_view GetAudioClassName(AudioDeviceClass device_class) {
  return GetEnumName(device_class);
}

struct AudioDeviceInfo {
  std::string id;
  std::string name;
  std::string vendor;
  int index = 0;  // the platform's number for it
  std::uint16_t input_channels = 0;
  std::uint16_t output_channels = 0;
  double sample_rate = 0;
  AudioDeviceType type = AudioDeviceType::Mic;
  AudioDeviceClass device_class = AudioDeviceClass::Other;
  bool is_default = false;  // the system's choice for this type

  // What a host learns of it.
  AudioDevice ToAudioDevice() const {
    return {.id = id, .name = name, .type = static_cast<DeviceType>(type), .is_default = is_default};
  }
};

// One report that a program has opened, used or released a stream.
struct AudioSessionDetails {
  bool is_mic = true;
  AudioDeviceState state = AudioDeviceState::Inactive;
  int process_id = 0;
  std::string process_name;
};

}  // namespace talvo
