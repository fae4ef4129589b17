// Texts of embeddings come from outside: whatever is wrong with them ends here.
#include "common/speaker_identity.h"

#include <exception>
#include <variant>

#include "common/base64.h"
#include "common/log.h"

namespace talvo {

bool ContainsValidSpeakerInfo(const nn::SpeakerEmbeddingInfo& info) {
  if (const int* id = std::get_if<int>(&info.speaker)) return *id != -1;
  return !std::get<std::vector<float>>(info.speaker).empty();
}

std::string SpeakerEmbeddingToBase64(const std::vector<float>& embedding) try {
  return base64_encode(reinterpret_cast<const unsigned char*>(embedding.data()),
                       embedding.size() * sizeof(float));
} catch (const std::exception& error) {
  Log().error("SpeakerEmbeddingToBase64: Failed to encode embedding: {}", error.what());
  return {};
}

std::vector<float> Base64ToSpeakerEmbedding(const std::string& text) try {
  return base64_decode_toVector<float>(text);
} catch (const std::exception& error) {
  Log().error("Base64ToSpeakerEmbedding: Failed to decode embedding: {}", error.what());
  return {};
}

}  // namespace talvo
