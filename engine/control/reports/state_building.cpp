// A product that the request switched off is written last, over what was written for it before.
#include "control/reports/state_building.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "common/direction.h"
#include "common/log.h"

namespace talvo::control {
namespace {

using engine_state::EngineStateData;
using engine_state::StatusState;

// Where a product stands in a report.
struct Place {
  // The type and the side together are the key by which Store finds a row.
  ModelType type;
  DeviceType side;
  // Pointers to members, not to values: one constant table serves every report, and Store applies
  // them to the data it is given.
  std::optional<StatusState> EngineStateData::*enabled;
  std::optional<bool> EngineStateData::*engaged;
};

using Data = EngineStateData;
constexpr DeviceType kOutbound = DeviceType::Microphone, kInbound = DeviceType::Speaker;
// Each pair of type and side has one row. A product without a row is passed over by Store without
// a word, so a new one needs a row for each direction.
constexpr Place kPlaces[] = {
    {ModelType::AccentTranslation, kOutbound, &Data::atEnabledStatus, &Data::atEngagedStatus},
    {ModelType::AccentTranslation, kInbound, &Data::inboundAtEnabledStatus, &Data::inboundAtEngagedStatus},
    {ModelType::NoiseCancellation, kOutbound, &Data::ncEnabledStatus, &Data::ncEngagedStatus},
    {ModelType::NoiseCancellation, kInbound, &Data::inboundNcEnabledStatus, &Data::inboundNcEngagedStatus},
    {ModelType::SpeechEnhancement, kOutbound, &Data::seEnabledStatus, &Data::seEngagedStatus},
    {ModelType::SpeechEnhancement, kInbound, &Data::inboundSeEnabledStatus, &Data::inboundSeEngagedStatus},
    {ModelType::LanguageTranslation, kOutbound, &Data::ltEnabledStatus, &Data::ltEngagedStatus},
    {ModelType::LanguageTranslation, kInbound, &Data::inboundLtEnabledStatus, &Data::inboundLtEngagedStatus},
};

// The models of speech intelligence have no place.
void Store(EngineStateData& data, ModelType type, DeviceType side, const StatusState& status, bool engaged) {
  for (const Place& place : kPlaces) {
    if (place.type != type || place.side != side) continue;
    // Both members are set together, so a later call for the same product replaces the earlier
    // status completely, its reason included.
    data.*place.enabled = status;
    data.*place.engaged = engaged;
  }
}

void StoreLanguages(EngineStateData& data, DeviceType side, const LanguageTranslationConfig& config) {
  (IsMic(side) ? data.ltLanguages : data.inboundLtLanguages) =
      engine_state::LanguageState{config.language_in, config.language_out};
}

std::string GetModelIdFromParams(const std::optional<ModelParams>& model, ModelType type) {
  // The loaded model may belong to another product than the one asked for; its version is then not
  // given out as this product's.
  return model && model->model_type == type ? model->version.text : "";
}

std::string ReasonToSwitchOff(SynthesisContext context) {
  if (context == SynthesisContext::User) return "user_manual_disable";
  if (context == SynthesisContext::Application) return "user_product_switch";
  // An empty reason leaves the key out of the JSON.
  return "";
}

// The products whose status is written.
std::vector<ModelType> DetermineIncludeFlags(const SynthesisParams& params, const Changes& changes,
                                             const SynthModelState& before) {
  // A change of languages alone doesn't count here, so it brings no product's status into the
  // report.
  const bool product_changed = changes.enable || changes.gender || changes.model;
  if (!product_changed && !changes.device) return {};
  // A change of device concerns just the current product. The test for earlier params has to come
  // before they are read: the first request in a direction has none.
  if (!product_changed || !before.params || before.params->model == params.model) return {params.model};
  const auto from = GetEnumName(before.params->model), to = GetEnumName(params.model);
  if (params.is_mic) {
    Log().info("Outbound product type changed from {} to {} - updating both", from, to);
  } else {
    Log().info("Inbound product type changed from {} to {} - updating both", from, to);
  }
  // Both products changed: one was taken up and the other given up.
  return {params.model, before.params->model};
}

StatusState CreateEngineStatus(const SynthesisParams& params, ModelType type, const DirectionState& now) {
  // A product that the request doesn't name is off, with no model and no reason as yet.
  if (params.model != type) return {};
  return {.state = params.enable, .modelInUse = GetModelIdFromParams(now.model_params, type)};
}

void SetProductStatus(EngineStateData& data, ModelType type, const SynthesisParams& params,
                      const DirectionState& now, bool was_enabled) {
  StatusState status = CreateEngineStatus(params, type, now);
  // A reason is given only for going from on to off. If the product was on and the user's request
  // has it off, that is "user_manual_disable"; if it was off already, there is none.
  if (!status.state && was_enabled) status.reason = ReasonToSwitchOff(params.context);
  Log().info("SetProductStatus: modelType={}, isMic={}, engaged={}, wasEnabled={}", GetEnumName(type),
             params.is_mic, now.device_active, was_enabled);
  // A product is engaged only if its device is in use and it is switched on.
  Store(data, type, DeviceTypeOf(params.is_mic), status, now.device_active && status.state);

  const std::optional<LanguageTranslationConfig>& languages = params.lt_config;
  if (type != ModelType::LanguageTranslation || !languages) return;
  // Half a pair isn't reported. Leaving the languages out keeps those of the earlier report.
  if (!languages->language_in.empty() && !languages->language_out.empty())
    StoreLanguages(data, DeviceTypeOf(params.is_mic), *languages);
}

void SetDisabledStatus(EngineStateData& data, const SynthesisParams& params, const SynthModelState& before) {
  // The caller must have checked that there are earlier params.
  const ModelType type = before.params->model;
  // The version is that of the model held before the request, as the direction may hold the new
  // product's model by now. The state isn't named and so keeps its default, false.
  const StatusState status{.modelInUse = GetModelIdFromParams(before.model_params, type),
                           .reason = before.params->enable ? ReasonToSwitchOff(params.context) : ""};
  Store(data, type, DeviceTypeOf(params.is_mic), status, /*engaged=*/false);
}

EngineStateData BuildEngineStatusData(const SynthesisParams& params, const std::vector<ModelType>& products,
                                      const SynthModelState& before, const DirectionState& now) {
  // The direction's own flag is written for every request, even when no product is.
  EngineStateData data;
  (params.is_mic ? data.micEngagedStatus : data.speakerEngagedStatus) = now.device_active;
  for (const ModelType type : products) {
    if (type == ModelType::AccentTranslation && !params.is_mic)
      Log().info("BuildEngineStatusData: at_inbound");
    // True only if the direction had this same product, and had it switched on.
    const bool was_enabled = before.params && before.params->model == type && before.params->enable;
    SetProductStatus(data, type, params, now, was_enabled);
  }
  // This must follow the loop, which writes the earlier product without a model. If the microphone
  // goes from noise cancellation 1.2 to accent translation by the application, the loop stores
  // noise cancellation as off with an empty version, and this call stores it again with "1.2" and
  // "user_product_switch".
  if (before.params && before.params->model != params.model) SetDisabledStatus(data, params, before);
  return data;
}

std::optional<engine_state::HardwareState> BuildHardwareState(const SynthesisParams& params,
                                                              const Changes& changes,
                                                              const DirectionState& now) try {
  // The list of devices is asked for only after both tests, since calling an empty std::function
  // throws.
  if (!changes.device || !now.device_infos) return std::nullopt;
  // FindDevice returns a copy, which is needed here: the list is a temporary and is gone after
  // this statement.
  const std::optional<AudioDeviceInfo> device =
      FindDevice(now.device_infos(), params.device, DeviceTypeOf(params.is_mic));
  if (!device) return std::nullopt;
  engine_state::HardwareState hardware;
  (params.is_mic ? hardware.mic : hardware.headset) =
      engine_state::DeviceInfo{.name = device->name,
                               .vendor = device->vendor,
                               .connectionType = std::string(GetAudioClassName(device->device_class))};
  return hardware;
} catch (const std::exception& error) {
  // A failure to list the devices costs the report its hardware and nothing else.
  Log().error("Failed to add hardware state: {}", error.what());
  return std::nullopt;
}

}  // namespace

engine_state::EngineState BuildEngineState(const SynthesisParams& params, const Changes& changes,
                                           const SynthModelState& before, const DirectionState& now) {
  // The mask adds 1 for enable, 2 for gender, 4 for device, 8 for model and 16 for language, so 5
  // means enable and device.
  Log().info("BuildEngineState with change_mask: {}", changes.Mask());
  EngineStateData data =
      BuildEngineStatusData(params, DetermineIncludeFlags(params, changes, before), before, now);
  data.hardwareState = BuildHardwareState(params, changes, now);
  // The event type isn't named and keeps the default from its declaration.
  return {.states = std::move(data)};
}

engine_state::EngineState BuildLanguageState(DeviceType side, const LanguageTranslationConfig& config) {
  // Everything but the one pair of languages stays empty and so out of the JSON, which leaves the
  // product's status as last reported.
  engine_state::EngineState report;
  StoreLanguages(report.states, side, config);
  return report;
}

std::optional<AudioDeviceInfo> FindDevice(const std::vector<AudioDeviceInfo>& devices, const std::string& id,
                                          DeviceType side) {
  const AudioDeviceType type = IsMic(side) ? AudioDeviceType::Mic : AudioDeviceType::Spk;
  // The id alone isn't enough: a device of the other direction with the same id is passed over.
  // The first match is taken.
  const auto found = std::ranges::find_if(
      devices, [&](const AudioDeviceInfo& device) { return device.id == id && device.type == type; });
  return found == devices.end() ? std::nullopt : std::optional(*found);
}

}  // namespace talvo::control
