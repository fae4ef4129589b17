// Computes the embedding of a voice, with the newest of the "wav2identity" models in a directory.
//
//   VoicePersonalisation voices(models_dir);
//   std::string message;
//   const nn::SpeakerEmbeddingInfo voice = voices.GetSpeakerEmbedding(recording, 1, message);
//   if (!voice.valid) return fail(message);
//
// The directory is read at construction. The model is loaded at the first request, and stays. One thread uses
// the object at a time.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "common/version.h"
#include "mirvane/mirvane.h"
#include "talvo/enums.h"

namespace talvo {

struct PersonalisationModelInfo {
  std::string path;  // the file's name, without its directory
  Version version{"0.0"};
};

// The answer to every request that fails.
inline nn::SpeakerEmbeddingInfo NoSpeakerEmbedding() {
  return {.speaker = std::vector<float>()};
}

class VoicePersonalisation {
 public:
  explicit VoicePersonalisation(std::string models_dir);

  // The newest model. Without any, the path is empty and the version "0.0".
  PersonalisationModelInfo GetModel() const;
  std::string GetModelVersion() const { return GetModel().version.text; }

  // The samples are at the model's rate. Those of two channels are folded into one, in place. The message is
  // "Success", or tells what went wrong.
  nn::SpeakerEmbeddingInfo GetSpeakerEmbedding(std::vector<float>& samples, int channels,
                                               std::string& message);

 private:
  void GatherModels();
  void LoadModel();

  std::string models_dir_;                        // ends with a separator
  std::vector<PersonalisationModelInfo> models_;  // the newest first
  std::unique_ptr<nn::ISpeakerEmbeddingExtractor> extractor_;
};

// A voice as a number: 0 is feminine, 1 masculine, -1 unknown.
constexpr int ConvertVoiceType(VoiceType voice) {
  return voice == VoiceType::Feminine || voice == VoiceType::Masculine ? static_cast<int>(voice) : -1;
}

constexpr VoiceType ParseVoiceType(int number) {
  return number == 0 || number == 1 ? static_cast<VoiceType>(number) : VoiceType::Unknown;
}

}  // namespace talvo
