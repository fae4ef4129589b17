// A translation's session is not meant here: it opens and closes with its synthesis request.
#include "control/service/remote_feature.h"

#include "audio/direction/converter_engine.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/direction.h"
#include "common/log.h"

namespace talvo::control {

bool RemoteFeature::IsRemoteInference(DeviceType side) const {
  return directions_.Engine(side) && directions_.Engine(side)->IsRemoteInference();
}

void RemoteFeature::SetTalvoMicStatus(bool engaged) {
  Log().info("EngineService::SetTalvoMicStatus: {}", engaged);
  for (const DeviceType side : kBothDirections) {
    if (engaged) TryRefreshRemoteSessionConfig(side);
    if (ConverterEngine* const engine = directions_.Engine(side)) engine->SetTalvoMicStatus(engaged);
  }
}

void RemoteFeature::TryRefreshRemoteSessionConfig(DeviceType side) {
  const Direction& direction = directions_[side];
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
  for (const DeviceType side : kBothDirections) {
    if (!IsRemoteInference(side)) continue;
    Log().info("EngineService::StopRemoteInferencing - Unloading remote model for {}",
               IsMic(side) ? "Mic" : "Spk");
    directions_.Engine(side)->UnloadModel();
  }
}

}  // namespace talvo::control
