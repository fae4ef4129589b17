// A translation's session is not meant here: it opens and closes with its synthesis request.
#include "control/service/remote_feature.h"

#include "audio/direction/converter_engine.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/direction.h"
#include "common/log.h"

namespace talvo::control {

bool RemoteFeature::IsRemoteInference(bool is_mic) const {
  return directions_.Engine(is_mic) && directions_.Engine(is_mic)->IsRemoteInference();
}

void RemoteFeature::SetTalvoMicStatus(bool engaged) {
  Log().info("EngineService::SetTalvoMicStatus: {}", engaged);
  for (const bool is_mic : kBothDirections) {
    if (engaged) TryRefreshRemoteSessionConfig(is_mic);
    if (ConverterEngine* const engine = directions_.Engine(is_mic)) engine->SetTalvoMicStatus(engaged);
  }
}

void RemoteFeature::TryRefreshRemoteSessionConfig(bool is_mic) {
  const Direction& direction = directions_[is_mic];
  const std::optional<SynthesisParams>& request = direction.synthesis_state;
  if (!request || !request->enable || request->model == ModelType::LanguageTranslation) return;
  if (RemoteSDKWrapper::GetInstance().Resolve(request->model) != InferenceType::Remote) return;
  if (!direction.model_params || direction.model_params->ml_model_key.empty()) return;
  model_keys_.WithLoadConfig(
      *request, personalisation_.speaker_embedding_,
      [&](const ModelLoadConfig& config) { direction.engine->UpdateRemoteSessionConfig(config); });
}

void RemoteFeature::StopRemoteInferencing() {
  Log().info("EngineService::StopRemoteInferencing");
  for (const bool is_mic : kBothDirections) {
    if (!IsRemoteInference(is_mic)) continue;
    Log().info("EngineService::StopRemoteInferencing - Unloading remote model for {}",
               is_mic ? "Mic" : "Spk");
    directions_.Engine(is_mic)->UnloadModel();
  }
}

}  // namespace talvo::control
