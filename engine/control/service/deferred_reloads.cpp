// What becomes of the queued reloads when their direction is idle. That of the running product is applied,
// those of speech intelligence become one new initialisation, and the others wait for a request for their
// product.
#include "audio/direction/converter_engine.h"
#include "common/direction.h"
#include "common/files.h"
#include "common/log.h"
#include "control/reports/model_events.h"
#include "control/service/model_choice.h"

namespace talvo::control {

void ModelChoice::ReloadWhenIdle(ModelType type, DeviceType side, const std::filesystem::path& path) {
  model_switch_state_.QueueModelReload(type, side, path);
  HandleAudioSessionEvent(model_switch_state_.SessionCount(side), side);
}

void ModelChoice::HandleAudioSessionEvent(std::uint64_t count, DeviceType side) {
  Log().info("EngineService::HandleAudioSessionEvent count:{}, is_mic:{}", count, IsMic(side));
  const ModelSwitchState::Reloads reloads = model_switch_state_.UpdateSessionCount(count, side);
  if (!reloads.empty()) TellWhenAccentIsBlocked();
  const Statuses statuses = ApplyReloads(reloads, side);
  if (IsMic(side) && count == 0 && speech_intelligence_.IsInitializationDeferred())
    speech_intelligence_.ReinitializeSpeechIntelligence();
  Tell(statuses);
}

// A call has kept its model until now, whatever accents the group had chosen meanwhile.
void ModelChoice::TellWhenAccentIsBlocked() {
  const auto pending = model_switch_state_.PendingModel(ModelType::AccentTranslation, DeviceType::Microphone);
  if (!pending || GetBestModelWithAccentValidation(*pending)) return;
  Tell({{.model_type = pending->model_type,
         .is_outbound = pending->is_outbound,
         .is_download_required = true,
         .model_version = pending->model_version,
         .is_blocking = true}});
}

// The catalogue rather gives a model for other accents than none. That won't do here.
std::optional<ModelParams> ModelChoice::GetBestModelWithAccentValidation(
    const SelectedModelInfo& info) const {
  const ModelAccent from = ParseModelAccent(info.source_accent), to = ParseModelAccent(info.target_accent);
  std::optional<ModelParams> best =
      model_discovery_->GetBestModel(info.model_type, DeviceTypeOf(info.is_outbound), from, to);
  if (!best || (best->accent_in == from && best->accent_out == to)) return best;
  Log().info(
      "GetBestModelWithAccentValidation: Accent mismatch - requested: {}.{}, got: {}.{}, returning nullopt",
      GetEnumName(from), GetEnumName(to), GetEnumName(best->accent_in), GetEnumName(best->accent_out));
  return std::nullopt;
}

ModelChoice::Statuses ModelChoice::ApplyReloads(const ModelSwitchState::Reloads& reloads, DeviceType side) {
  const ModelType current = directions_[side].in_use_model_type;
  Statuses statuses;
  for (const auto& [key, path] : reloads) {
    const ModelType type = key.first;
    if (IsSpeechIntelligenceModel(type)) {
      Log().info("EngineService::HandleAudioSessionEvent: Applying deferred {} model (path:'{}')",
                 GetEnumName(type), fs::path_to_string(path));
      speech_intelligence_.DeferInitialization();
      model_switch_state_.RemoveFromReloadQueue(type, side);
      continue;
    }
    const bool runs = type == current;
    if (runs && !ReloadRunningProduct(type, side)) continue;
    if (!runs) {
      Log().info(
          "EngineService::HandleAudioSessionEvent: Skipping model reload for type:{} dir:{} (current product "
          "type: {}, keeping in queue)",
          GetEnumName(type), ShortDirectionName(side), GetEnumName(current));
    }
    const ModelReadyStatus status = ReadyStatus(type, side);
    if (IsNews(runs ? Stage::Loaded : Stage::LeftAside, status)) statuses.push_back(status);
  }
  return statuses;
}

bool ModelChoice::ReloadRunningProduct(ModelType type, DeviceType side) {
  Log().info(
      "EngineService::HandleAudioSessionEvent: Reloading model for type:{} dir:{} (matches current product "
      "type)",
      GetEnumName(type), ShortDirectionName(side));
  Direction& direction = directions_[side];
  if (!direction.synthesis_state) return false;
  const SynthesisParams request = *direction.synthesis_state;
  if (synthesizer_.Synthesis(request)) {
    if (request.enable) direction.engine->EnableSynthesis(true);  // an earlier failure has switched it off
    model_switch_state_.RemoveFromReloadQueue(type, side);
    return true;
  }
  // The next attempt needs the request, which the failure has cost the direction. With the former key it would
  // take the model for loaded, and drop the reload as needless.
  direction.synthesis_state = request;
  direction.loaded_key.clear();
  if (callbacks_.send_telemetry_event) {
    const std::string file_name = model_discovery_->GetSelectedModelFile(type, side);
    callbacks_.send_telemetry_event(
        "ModelLoadFailedEvent", telemetry_helpers::BuildModelLoadFailedEventPropsJson(type, side, file_name));
  }
  return false;
}

}  // namespace talvo::control
