// The feature's switch, in front of the class that computes embeddings.
#include "control/models/personalisation.h"

#include <exception>

#include "audio/direction/converter_engine.h"
#include "common/log.h"

namespace talvo::control {

void Personalisation::Initialize(const std::string& models_dir) {
  if (!voice_personalisation_) voice_personalisation_.emplace(models_dir);
}

bool Personalisation::SetVoicePersonalisationFeature(bool enable) {
  const auto model = model_discovery_ ? model_discovery_->GetSelectedModel(ModelType::AccentTranslation,
                                                                           DeviceType::Microphone)
                                      : std::nullopt;
  if (!model || model->version < Version("4.0")) {
    Log().info(
        "SetVoicePersonalisationFeature: cannot enable personalisation, no supported AT model present");
    return false;
  }
  personalisation_enabled_ = enable;
  return true;
}

nn::SpeakerEmbeddingInfo Personalisation::GetSpeakerEmbedding(std::vector<float>& samples, int channels,
                                                              std::string& message) {
  if (!personalisation_enabled_) {
    Log().error("{}: Voice Personalisation is disabled", "GetSpeakerEmbedding");
    message = "Personalisation Disabled";
    return NoSpeakerEmbedding();
  }
  if (!voice_personalisation_) {
    Log().error("{}: Voice Personalisation is not initialized", "GetSpeakerEmbedding");
    message = "Personalisation Object Creation Failed";
    return NoSpeakerEmbedding();
  }
  return voice_personalisation_->GetSpeakerEmbedding(samples, channels, message);
}

bool Personalisation::ApplySpeakerEmbedding(const nn::SpeakerEmbeddingInfo& info) {
  constexpr std::string_view kOperation = "ApplySpeakerEmbedding";
  const Direction& microphone = directions_[DeviceType::Microphone];
  if (!microphone.engine) {
    Log().error("{}: converter_engine is null", kOperation);
    return false;
  }
  if (!microphone.synthesis_state) {
    Log().info("{}: Skipping setting embedding, engine_state is null", kOperation);
    return false;
  }
  if (microphone.synthesis_state->model != ModelType::AccentTranslation) {
    Log().info("{}: Skipping setting embedding, not running AT", kOperation);
    return false;
  }
  try {
    model_keys_.WithLoadConfig(*microphone.synthesis_state, info,
                               [&](const ModelLoadConfig& config) { microphone.engine->LoadModel(config); });
  } catch (const std::exception& error) {
    Log().error("{}: Failed to load model exception: '{}'", kOperation, error.what());
  }
  return true;
}

std::string Personalisation::GetPersonalisationModelVersion() const {
  return voice_personalisation_ ? voice_personalisation_->GetModelVersion() : "0.0";
}

}  // namespace talvo::control
