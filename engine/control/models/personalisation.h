// The agent's own voice for accent translation. The owner runs the enrolment and keeps the result:
//
//   const auto voice = personalisation.GetSpeakerEmbedding(recording, 1, message);
//   if (!voice.valid) return fail(message);
//   personalisation.speaker_embedding_ = voice;  // for the loads to come
//   personalisation.speaker_enrolled_ = true;
//   personalisation.ApplySpeakerEmbedding(voice);  // for the model that runs
//
// It is used on the SDK thread.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "control/models/directions.h"
#include "control/models/model_keys.h"
#include "control/personalisation/voice_personalisation.h"

namespace talvo::control {

class Personalisation {
 public:
  Personalisation(const Catalogue& model_discovery, Directions& directions, const ModelKeys& model_keys)
      : model_discovery_(model_discovery), directions_(directions), model_keys_(model_keys) {}

  // Looks for the models that compute embeddings, the first time that it is called.
  void Initialize(const std::string& models_dir);

  // The switch moves only while the selected model for accent translation takes embeddings, as those from
  // version 4.0 on do. False when it doesn't.
  bool SetVoicePersonalisationFeature(bool enable);
  bool IsVoicePersonalisationEnabled() const { return personalisation_enabled_; }

  // As VoicePersonalisation does it, while the feature is on.
  nn::SpeakerEmbeddingInfo GetSpeakerEmbedding(std::vector<float>& samples, int channels,
                                               std::string& message);
  // Reloads the microphone's accent translation with this voice. False when it runs none; a load that fails
  // is logged.
  bool ApplySpeakerEmbedding(const nn::SpeakerEmbeddingInfo& info);
  // Of the model that computes embeddings; "0.0" without one.
  std::string GetPersonalisationModelVersion() const;

  bool speaker_enrolled_ = false;
  nn::SpeakerEmbeddingInfo speaker_embedding_ = NoSpeakerEmbedding();

 private:
  const Catalogue& model_discovery_;
  Directions& directions_;
  const ModelKeys& model_keys_;
  std::optional<VoicePersonalisation> voice_personalisation_;
  bool personalisation_enabled_ = false;
};

}  // namespace talvo::control
