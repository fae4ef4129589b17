// A direction of the call is a DeviceType. Records, and the folders under engine/audio, have a bool in its
// place: true for the microphone, whose sound goes out.
#pragma once

#include <string_view>

#include "talvo/enums.h"

namespace talvo {

// The microphone comes first wherever both are served.
inline constexpr DeviceType kBothDirections[] = {DeviceType::Microphone, DeviceType::Speaker};

constexpr DeviceType DeviceTypeOf(bool is_mic) {
  return is_mic ? DeviceType::Microphone : DeviceType::Speaker;
}

constexpr bool IsMic(DeviceType side) {
  return side == DeviceType::Microphone;
}

constexpr std::string_view DirectionName(DeviceType side) {
  return IsMic(side) ? "outbound" : "inbound";
}

constexpr std::string_view ShortDirectionName(DeviceType side) {
  return IsMic(side) ? "out" : "in";
}

}  // namespace talvo
