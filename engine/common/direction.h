// A direction of the call is a bool in most of the engine: true for the microphone, whose sound goes out.
#pragma once

#include <string_view>

#include "talvo/enums.h"

namespace talvo {

// The microphone comes first wherever both are served.
inline constexpr bool kBothDirections[] = {true, false};

constexpr DeviceType DeviceTypeOf(bool is_mic) {
  return is_mic ? DeviceType::Microphone : DeviceType::Speaker;
}

constexpr std::string_view DirectionName(bool outbound) {
  return outbound ? "outbound" : "inbound";
}

constexpr std::string_view ShortDirectionName(bool outbound) {
  return outbound ? "out" : "in";
}

}  // namespace talvo
