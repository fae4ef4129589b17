// Short names for what the engine's tests ask for again and again.
#pragma once

#include "talvo/enums.h"

namespace talvo {

inline constexpr ModelType kNc = ModelType::NoiseCancellation, kAt = ModelType::AccentTranslation,
                           kSe = ModelType::SpeechEnhancement, kLt = ModelType::LanguageTranslation,
                           kStt = ModelType::STT;
inline constexpr DeviceType kMic = DeviceType::Microphone, kSpeaker = DeviceType::Speaker;

}  // namespace talvo
