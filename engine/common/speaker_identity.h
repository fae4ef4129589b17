// Whose voice a model speaks with, and the voice's embedding as text, in which the account service keeps it.
#pragma once

#include <string>
#include <vector>

#include "mirvane/mirvane.h"

namespace talvo {

inline bool ContainsSpeakerEmbedding(const nn::SpeakerEmbeddingInfo& info) {
  return std::holds_alternative<std::vector<float>>(info.speaker);
}

inline bool ContainsSpeakerID(const nn::SpeakerEmbeddingInfo& info) {
  return std::holds_alternative<int>(info.speaker);
}

// It names somebody, whether or not the recording was good enough.
bool ContainsValidSpeakerInfo(const nn::SpeakerEmbeddingInfo& info);

// Base64 of the numbers' bytes, lowest first. These two never throw: what can't be converted is logged and
// gives an empty text or vector.
std::string SpeakerEmbeddingToBase64(const std::vector<float>& embedding);
std::vector<float> Base64ToSpeakerEmbedding(const std::string& text);

}  // namespace talvo
