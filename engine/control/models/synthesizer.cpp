// The steps of a request, in their order. Those that load a model are in model_loading.cpp.
#include "control/models/synthesizer.h"

#include <exception>

#include "audio/direction/converter_engine.h"
#include "common/log.h"
#include "control/reports/model_events.h"

namespace talvo::control {
namespace {

constexpr ModelType kLt = ModelType::LanguageTranslation;

// A login gives a direction its product before any request does. To the services that one is switched on, so
// a first request for another product must report it as switched off.
SynthModelState Snapshot(const Direction& direction, const SynthesisParams& params) {
  SynthModelState state{direction.synthesis_state, direction.model_params};
  const ModelType in_use = direction.in_use_model_type;
  if (!state.params && in_use != ModelType::Unknown && in_use != params.model)
    state.params = SynthesisParams{.enable = true, .model = in_use, .is_mic = params.is_mic};
  return state;
}

bool IsRunningTranslation(const SynthesisParams& params) {
  return params.model == kLt && params.enable && params.lt_config;
}

}  // namespace

Synthesizer::Synthesizer(const EngineCallbacks& callbacks, Catalogue& model_discovery, Directions& directions,
                         ModelSwitchState& model_switch_state, ModelKeys& model_keys,
                         const Personalisation& personalisation)
    : callbacks_(callbacks),
      model_discovery_(model_discovery),
      directions_(directions),
      model_switch_state_(model_switch_state),
      model_keys_(model_keys),
      personalisation_(personalisation) {}

std::optional<Changes> Synthesizer::Synthesis(const SynthesisParams& params) {
  const DeviceType side = DeviceTypeOf(params.is_mic);
  Request request{params, side, directions_[side]};
  if (!request.direction.engine) return std::nullopt;
  const SynthModelState before = Snapshot(request.direction, request.params);

  DropRedundantReload(request);
  Compare(request);
  EndTranslation(request);
  StopForChange(request);
  if (NeedsReload(request) && !Reload(request)) return std::nullopt;
  SwitchConversion(request);
  StartAndStore(request);

  if (request.changes.language) {
    UpdateLanguages(request);
  } else {
    DetermineAndNotifyStateChanges(request, before);
  }
  if (request.key_changed) SendModelKeyChangeEvent(request);
  FinishDeferredSwitch(request);
  return request.changes;
}

// ---- What has changed ------------------------------------------------------------------------------------

// The agent may have gone back to the first headset before the call ended.
void Synthesizer::DropRedundantReload(const Request& request) {
  const SynthesisParams& params = request.params;
  const DeviceType side = request.side;
  const ModelType type = params.model;
  const std::string& loaded_key = request.direction.loaded_key;
  if (!IsMic(side) || !ModelDiscovery::IsDeviceAwareModelType(type) || loaded_key.empty()) return;
  if (!model_switch_state_.ModelReloadRequired(type, side)) return;
  if (!model_switch_state_.IsSamePathQueuedForReload(type, side, model_keys_.GetModelPath(side))) return;
  if (model_keys_.ResolveModelKey(type, side, params.gender, params.device) != loaded_key) return;
  Log().info("Synthesis: dropping queued {} reload — resolved key '{}' already loaded", GetEnumName(type),
             loaded_key);
  model_switch_state_.RemoveFromReloadQueue(type, side);
}

void Synthesizer::Compare(Request& request) const {
  const SynthesisParams& params = request.params;
  const std::optional<SynthesisParams>& stored = request.direction.synthesis_state;
  request.changes = stored ? ChangesSince(*stored, request)
                           : Changes{.enable = true, .gender = true, .device = true, .model = true};
  Log().info(
      "EngineService::Synthesis enable:{} device:{} gender:{} context:{} model:{} change_mask:{}, isMic:{}",
      params.enable, params.device, GetEnumName(params.gender), GetEnumName(params.context),
      GetEnumName(params.model), request.changes.Mask(), params.is_mic);
}

Changes Synthesizer::ChangesSince(const SynthesisParams& stored, const Request& request) const {
  const SynthesisParams& params = request.params;
  return {.enable = params.enable != stored.enable,
          .gender = params.is_mic && params.gender != stored.gender,
          .device = params.device != stored.device,
          .model = model_switch_state_.ModelReloadRequired(params.model, request.side) ||
                   (params.model != stored.model && directions_.ModelUsageAllowed(params.model)),
          .language = IsRunningTranslation(params) && IsRunningTranslation(stored) &&
                      params.lt_config != stored.lt_config};
}

// ---- Applying it -----------------------------------------------------------------------------------------

void Synthesizer::EndTranslation(const Request& request) {
  const std::optional<SynthesisParams>& stored = request.direction.synthesis_state;
  if (!request.changes.model || !stored || stored->model != kLt || request.params.model == kLt) return;
  Log().info("EngineService::Synthesis: Ending LT remote calls due to model switch from LT to {}, isMic:{}",
             GetEnumName(request.params.model), request.params.is_mic);
  request.direction.engine->EndRemoteSynthesis();
}

void Synthesizer::StopForChange(Request& request) {
  const SynthesisParams& params = request.params;
  if (request.changes.model || request.changes.device) directions_.Stop(request.side);
  if (!request.changes.device) return;
  if (params.is_mic) {
    request.direction.engine->UseInputDevice(params.device);
    CheckDeviceClass(request);
  } else {
    request.direction.engine->UseOutputDevice(params.device);
  }
}

// Another microphone may call for another model. During a call that waits.
void Synthesizer::CheckDeviceClass(Request& request) {
  const SynthesisParams& params = request.params;
  const std::string& loaded_key = request.direction.loaded_key;
  if (!model_keys_.IsAutoMode(params.model) || loaded_key.empty()) return;
  const std::string key =
      model_keys_.ResolveModelKey(params.model, request.side, params.gender, params.device);
  if (key == loaded_key) return;
  if (model_switch_state_.SessionCount(request.side) == 0) {
    request.device_class_changed = true;
    return;
  }
  Log().info("Synthesis: active call — deferring {} key '{}'->'{}' until call ends",
             GetEnumName(params.model), loaded_key, key);
  model_switch_state_.QueueModelReload(params.model, request.side, model_keys_.GetModelPath(request.side));
}

bool Synthesizer::NeedsReload(const Request& request) const {
  const SynthesisParams& params = request.params;
  if (request.changes.model || request.device_class_changed) return true;
  if (request.changes.gender && params.model == ModelType::AccentTranslation) return true;
  const std::string& loaded_key = request.direction.loaded_key;
  return !request.changes.device && !loaded_key.empty() &&
         model_keys_.GetModelKey(params.gender, request.side) != loaded_key;
}

void Synthesizer::SwitchConversion(const Request& request) {
  if (!request.changes.enable) return;
  const SynthesisParams& params = request.params;
  request.direction.engine->EnableSynthesis(params.enable);
  // A translation's session opens and closes with the switch, unless the load has just opened it.
  if (params.model == kLt && !(request.changes.model && params.enable))
    request.direction.engine->RemoteSynthesis(TranslationConfig(params));
}

void Synthesizer::StartAndStore(const Request& request) {
  const SynthesisParams& params = request.params;
  if (!params.device.empty() && (request.changes.model || request.changes.device))
    directions_.Start(request.side);
  request.direction.synthesis_state = params;
  if (!request.new_key.empty()) request.direction.loaded_key = request.new_key;
}

void Synthesizer::UpdateLanguages(const Request& request) {
  if (!request.direction.engine->IsPipelineRunning()) return;
  Log().info("EngineService::Synthesis: Language config changed, updating...");
  NotifyLanguageConfigChange(request.side, *request.params.lt_config);
  request.direction.engine->UpdateLanguageConfig(*request.params.lt_config);
}

// ---- Reports ---------------------------------------------------------------------------------------------

void Synthesizer::NotifyLanguageConfigChange(DeviceType side, const LanguageTranslationConfig& config) const {
  if (!callbacks_.on_state) {
    Log().debug("EngineService::NotifyLanguageConfigChange: state_callback_ is null");
    return;
  }
  Log().info("EngineService::NotifyLanguageConfigChange: isMic={}, languageIn={}, languageOut={}",
             IsMic(side), config.language_in, config.language_out);
  callbacks_.on_state(BuildLanguageState(side, config));
}

void Synthesizer::DetermineAndNotifyStateChanges(const Request& request, const SynthModelState& before) const
    try {
  Log().info("EngineService::DetermineAndNotifyStateChanges with change_mask: {}", request.changes.Mask());
  if (!callbacks_.on_state) {
    Log().info("EngineService::DetermineAndNotifyStateChanges: state_callback_ is null");
    return;
  }
  const DirectionState now{.model_params = request.direction.model_params,
                           .device_active = directions_.IsDeviceActive(request.side),
                           .device_infos = callbacks_.device_infos_provider};
  callbacks_.on_state(BuildEngineState(request.params, request.changes, before, now));
} catch (const std::exception& error) {
  Log().error("EngineService::DetermineAndNotifyStateChanges failed: {}", error.what());
}

void Synthesizer::SendModelKeyChangeEvent(const Request& request) const {
  if (!callbacks_.send_telemetry_event) return;
  const SynthesisParams& params = request.params;
  // A direction that has loaded nothing yet is reported with the key that it would load.
  const auto key_of = [&](DeviceType side) {
    const std::string& loaded_key = directions_[side].loaded_key;
    return loaded_key.empty() ? model_keys_.ResolveModelKey(params.model, side, params.gender, "")
                              : loaded_key;
  };
  const std::string outbound = key_of(DeviceType::Microphone), inbound = key_of(DeviceType::Speaker);
  if (params.model == ModelType::SpeechEnhancement) {
    callbacks_.send_telemetry_event("SeKeyChangeEvent", telemetry_helpers::BuildSEKeyChangeEventPropsJson(
                                                            request.side, outbound, inbound));
  }
  callbacks_.send_telemetry_event("ModelKeyChangeEvent", telemetry_helpers::BuildModelKeyChangeEventPropsJson(
                                                             params.model, request.side, outbound, inbound));
}

void Synthesizer::FinishDeferredSwitch(const Request& request) {
  const ModelType type = request.params.model;
  const DeviceType side = request.side;
  if (!request.changes.model || !model_switch_state_.ModelReloadRequired(type, side)) return;
  model_switch_state_.RemoveFromReloadQueue(type, side);
  if (!callbacks_.send_telemetry_event) return;
  callbacks_.send_telemetry_event("ModelSwitchEvent", telemetry_helpers::BuildModelSwitchEventPropsJson(
                                                          type, side, model_keys_.GetModelFile(side)));
}

}  // namespace talvo::control
