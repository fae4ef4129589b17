// Short names for what the tests of this folder ask for again and again.
#pragma once

#include "talvo/enums.h"

namespace talvo {

inline constexpr ModelType kNc = ModelType::NoiseCancellation, kAt = ModelType::AccentTranslation,
                           kSe = ModelType::SpeechEnhancement, kStt = ModelType::STT;
inline constexpr DeviceType kOutbound = DeviceType::Microphone, kInbound = DeviceType::Speaker;

}  // namespace talvo
