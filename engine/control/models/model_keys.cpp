// From the settings' modes over the device's class to the key of a model, and on to what an engine loads.
#include "control/models/model_keys.h"

#include <algorithm>
#include <exception>
#include <nlohmann/json.hpp>
#include <string_view>
#include <utility>

#include "audio/direction/converter_engine.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/direction.h"
#include "common/files.h"
#include "common/log.h"
#include "common/speaker_identity.h"
#include "common/strings.h"
#include "control/personalisation/voice_personalisation.h"
#include "control/reports/state_building.h"

namespace talvo::control {
namespace {

// Turns the settings' modes into model keys and gets changed keys loaded. A setter stores the
// modes in lower case. For a direction whose product in use is the one concerned, the key is then
// resolved from mode, voice and device, written into the direction's model_params and compared
// with its loaded_key. A difference leads to a posted synthesis request, or to a queued reload
// while the direction has sessions. Loading reads the key back through GetModelKey, so
// ResolveAndApplyModelKey has to run before WithLoadConfig.
constexpr ModelType kAt = ModelType::AccentTranslation, kSe = ModelType::SpeechEnhancement;

// The modes of accent translation that name a model. Its key has the voice behind the "at_".
constexpr std::string_view kFixedAtModes[] = {"at_st_vad", "at_st_vad_with_rt", "at_vi_n_vad", "at_vi_g_vad",
                                              "at_vi_g_vad_with_rt"};

// The mode must begin with "at_", because three characters are cut off without a look at them.
// "at_vi_n_vad" for a feminine voice becomes "at_feminine_vi_n_vad"; an unknown voice counts as
// masculine.
std::string AtKey(VoiceType gender, std::string_view mode) {
  mode.remove_prefix(std::string_view("at_").size());
  return fmt::format("at_{}_{}", gender == VoiceType::Feminine ? "feminine" : "masculine", mode);
}

// Speech enhancement has no key per voice, so both slots get the same one and GetModelKey finds it
// whatever the gender of the request. Accent translation changes the slot of the given voice and
// leaves the other as it was.
ModelParams MakeUpdatedKeyParams(ModelParams model, ModelType type, VoiceType voice, const std::string& key) {
  if (type == kSe || voice == VoiceType::Feminine) model.feminine_key = key;
  if (type == kSe || voice != VoiceType::Feminine) model.masculine_key = key;
  return model;
}

// On the servers, a model for enrolled voices is one model per gender.
std::string ResolveRemoteModelName(const std::string& name, bool dynamic, DeviceType side, VoiceType voice) {
  // A dynamic model serves any voice, so its name needs no gender; nor does a model for the
  // speaker. For the microphone "m" becomes "m_Feminine" or "m_Masculine", the latter for an
  // unknown voice too. An empty name stays empty rather than turning into a bare suffix.
  if (name.empty() || dynamic || !IsMic(side)) return name;
  return name + (voice == VoiceType::Feminine ? "_Feminine" : "_Masculine");
}

// The check has to come before std::get, which throws when the variant holds something other than
// the vector of floats. An empty string means that no voice goes along.
std::string ResolveSpeakerEmbedding(const nn::SpeakerEmbeddingInfo& info, bool skip) {
  if (skip || !ContainsSpeakerEmbedding(info)) return "";
  return SpeakerEmbeddingToBase64(std::get<std::vector<float>>(info.speaker));
}

}  // namespace

ModelKeys::ModelKeys(Dispatcher& dispatcher, const EngineCallbacks& callbacks,
                     const Catalogue& model_discovery, Directions& directions,
                     ModelSwitchState& model_switch_state, Synthesis synthesis)
    : dispatcher_(dispatcher),
      callbacks_(callbacks),
      model_discovery_(model_discovery),
      directions_(directions),
      model_switch_state_(model_switch_state),
      synthesis_(std::move(synthesis)) {}

// ---- Modes -----------------------------------------------------------------------------------------------

bool ModelKeys::Modes::Replace(std::string new_outbound, std::string new_inbound) {
  // Both sides are lowered before the comparison, so "AT_VI_AUTO" over a stored "at_vi_auto" is no
  // change. The comparison in turn must come before the moves, which overwrite the old modes.
  ToLower(new_outbound);
  ToLower(new_inbound);
  const bool changed = new_outbound != outbound || new_inbound != inbound;
  outbound = std::move(new_outbound);
  inbound = std::move(new_inbound);
  return changed;
}

// Speech enhancement is looked at even when its modes are the same: the device's class may be another by now.
void ModelKeys::SetSeParams(const std::string& outbound, const std::string& inbound,
                            bool incoming_se_ability) {
  const bool changed = se_params_.Replace(outbound, inbound);
  Log().info("EngineService::SetSeParams: outbound='{}' inbound='{}' changed={}", se_params_.outbound,
             se_params_.inbound, changed);
  // Speech enhancement of the microphone has no ability flag, hence the constant. The modes are
  // stored by now even if the speaker's ability is off, so a later resolve sees them.
  FollowSeMode(DeviceType::Microphone, /*ability=*/true);
  FollowSeMode(DeviceType::Speaker, incoming_se_ability);
}

void ModelKeys::SetAtParams(const std::string& outbound, const std::string& inbound, bool outgoing_at_ability,
                            bool incoming_at_ability) {
  const bool changed = at_params_.Replace(outbound, inbound);
  Log().info("EngineService::SetAtParams: outbound='{}' inbound='{}' changed={}", at_params_.outbound,
             at_params_.inbound, changed);
  // A change of ability alone does nothing here, since the modes have to differ. An empty outbound
  // mode after "at_vi_auto" does count as a change although both leave the choice to the device;
  // ReloadWithNewKey then finds the same key and loads nothing.
  if (!changed) return;
  FollowAtMode(DeviceType::Microphone, outgoing_at_ability);
  FollowAtMode(DeviceType::Speaker, incoming_at_ability);
}

// A direction that runs another product is left alone; it resolves its key when a request for
// speech enhancement loads the model.
void ModelKeys::FollowSeMode(DeviceType side, bool ability) {
  const Direction& direction = directions_[side];
  if (direction.in_use_model_type != kSe) return;
  if (!ability) {
    Log().info("SetSeParams: inbound SE ability disabled — skipping key resolve and reload");
    return;
  }
  // The voice is a placeholder: ResolveSeModelKey doesn't look at it, and the key goes into both
  // slots. The empty device stands for the one that the engine has now, which is how a change of
  // the device's class gets noticed.
  ResolveAndApplyModelKey(kSe, side, VoiceType::Masculine, "");
  ReloadWithNewKey(kSe, side);
}

void ModelKeys::FollowAtMode(DeviceType side, bool ability) {
  const Direction& direction = directions_[side];
  if (direction.in_use_model_type != kAt) return;
  if (!ability) {
    Log().info("SetAtParams: {} AT ability disabled — skipping key resolve and reload", DirectionName(side));
    return;
  }
  // The voice is known only from the last request. Without one no key is written, and
  // ReloadWithNewKey ends with a warning, as it has no request to repeat.
  if (direction.synthesis_state) ResolveAndApplyModelKey(kAt, side, direction.synthesis_state->gender, "");
  ReloadWithNewKey(kAt, side);
}

// Expects the new key in model_params already. It reads it back through GetModelKey rather than
// taking it as a parameter, so a deployment's override counts here too and a change of mode
// beneath it causes no reload.
void ModelKeys::ReloadWithNewKey(ModelType type, DeviceType side) {
  const Direction& direction = directions_[side];
  const std::string_view setter = type == kSe ? "SetSeParams" : "SetAtParams", name = DirectionName(side);
  if (!direction.synthesis_state) {
    Log().warn("{}: {} pipeline — synthesis state is null, cannot trigger reload", setter, name);
    return;
  }
  const std::string key = GetModelKey(direction.synthesis_state->gender, side);
  if (key == direction.loaded_key) {
    Log().info("{}: {} pipeline — {} key unchanged ('{}'): no reload needed", setter, name,
               type == kSe ? "VAD" : "AT", key);
  } else if (const std::uint64_t sessions = model_switch_state_.SessionCount(side); sessions > 0) {
    // From here until the queued reload, model_params holds the new key while the engine still
    // runs the one in loaded_key. The two may differ during a call, so model_params doesn't tell
    // what is being heard.
    model_switch_state_.QueueModelReload(type, side, GetModelPath(side));
    Log().info("{}: {} active session(s) — deferring {} key change for {} until call ends (new_key='{}')",
               setter, sessions, GetShortName(type), name, key);
  } else {
    Log().info("{}: {} applying new {} key '{}'", setter, name, GetShortName(type), key);
    // The request is read when the function runs: a logout or a newer request may come in between.
    dispatcher_.Post([this, side] {
      if (const auto& request = directions_[side].synthesis_state) synthesis_(*request);
    });
  }
}

// The inbound mode plays no part: for the speaker neither product picks its key by the device. An
// empty mode means the same as the named automatic one.
bool ModelKeys::IsAutoMode(ModelType type) const {
  if (type == kAt) return at_params_.outbound.empty() || at_params_.outbound == "at_vi_auto";
  if (type == kSe) return se_params_.outbound.empty() || se_params_.outbound == "se_vi_auto";
  return false;
}

// ---- Keys ------------------------------------------------------------------------------------------------

std::string ModelKeys::ResolveModelKey(ModelType type, DeviceType side, VoiceType voice,
                                       const std::string& device) const {
  // The empty key tells callers that the product has no choice of keys; LoadVoiceModel likewise
  // never reports a changed key for such a product.
  if (!ModelDiscovery::IsDeviceAwareModelType(type)) return "";
  const std::optional<AudioDeviceClass> device_class = GetCurrentDeviceClass(side, device);
  // A device that can't be found has no class and so isn't near, which leads to the "_g_" model in
  // automatic mode. The number, -1 for no class, serves the logs alone.
  const bool near_field = device_class == AudioDeviceClass::USB;
  const int class_number = device_class ? static_cast<int>(*device_class) : -1;
  return type == kAt ? ResolveAtModelKey(side, voice, near_field, class_number)
                     : ResolveSeModelKey(side, near_field, class_number);
}

// Gives nothing when there is neither a named device nor an engine to ask, when the owner provides
// no device list, or when the list lacks the device. Callers treat all of these as a device that
// isn't near the mouth.
std::optional<AudioDeviceClass> ModelKeys::GetCurrentDeviceClass(DeviceType side,
                                                                 const std::string& device) const {
  const ConverterEngine* const engine = directions_.Engine(side);
  const std::string id = device.empty() && engine ? engine->GetCurrentDevice(IsMic(side)) : device;
  if (id.empty() || !callbacks_.device_infos_provider) return std::nullopt;
  const std::optional<AudioDeviceInfo> info = FindDevice(callbacks_.device_infos_provider(), id, side);
  if (!info) {
    Log().warn("GetCurrentDeviceClass: device '{}' not found", id);
    return std::nullopt;
  }
  // The lists know devices by name, so the platform's record has to be found by id first. A name
  // they don't recognise falls back to the platform's class, and speakers don't go through the
  // lists at all.
  if (IsMic(side) && headset_detection_ && headset_detection_->HasData())
    return headset_detection_->ClassifyDeviceByName(info->name).value_or(info->device_class);
  return info->device_class;
}

// An explicit mode is taken as the key itself, without a check against known names. In automatic
// mode the speaker has one fixed key, and the microphone gets "se_vi_n_vad" on USB and
// "se_vi_g_vad" otherwise.
std::string ModelKeys::ResolveSeModelKey(DeviceType side, bool near_field, int device_class) const {
  const std::string& mode = se_params_.Of(side);
  if (!mode.empty() && mode != "se_vi_auto") return mode;
  if (!IsMic(side)) return "se_st_vad_with_rt";
  const char* const key = near_field ? "se_vi_n_vad" : "se_vi_g_vad";
  Log().debug("ResolveModelKey SE: device_class={} → '{}'", device_class, key);
  return key;
}

std::string ModelKeys::ResolveAtModelKey(DeviceType side, VoiceType gender, bool near_field,
                                         int device_class) const {
  const std::string& mode = at_params_.Of(side);
  std::string key = "at_masculine_vi_g_vad";  // nobody knows the caller's voice or microphone
  // Unlike speech enhancement, a mode outside the list isn't used as a key. The microphone then
  // follows the device, as with "at_vi_auto", and the speaker keeps the default above. So
  // "at_feminine_st_vad", already a full key and not a mode, gives "at_masculine_vi_g_vad" on the
  // speaker.
  if (std::ranges::count(kFixedAtModes, mode) > 0) {
    key = AtKey(gender, mode);
  } else if (IsMic(side)) {
    key = AtKey(gender, near_field ? "at_vi_n_vad" : "at_vi_g_vad");
  }
  Log().info("ResolveModelKey AT {}: mode='{}' gender={} device_class={} → '{}'", DirectionName(side), mode,
             GetEnumName(gender), device_class, key);
  return key;
}

void ModelKeys::ResolveAndApplyModelKey(ModelType type, DeviceType side, VoiceType voice,
                                        const std::string& device) {
  if (!ModelDiscovery::IsDeviceAwareModelType(type)) return;
  std::optional<ModelParams>& model = directions_[side].model_params;
  // An override for one voice is enough to leave the model's keys untouched for both. GetModelKey
  // puts the override before them when the key is read.
  if (const auto fixed = Overrides(type); fixed && !(fixed->masculine.empty() && fixed->feminine.empty())) {
    Log().info(
        "ResolveAndApplyModelKey: {} isMic={} skipping — model_config.json override present (masc='{}' "
        "fem='{}')",
        GetEnumName(type), IsMic(side), fixed->masculine, fixed->feminine);
    return;
  }
  if (!model) {
    Log().warn("ResolveAndApplyModelKey: isMic={} no model_params — skipping", IsMic(side));
    return;
  }
  // The resolved key is a wish. The catalogue answers with a key that the model's file has, which
  // may be another: a file from before these names yields "Feminine" for a feminine voice.
  const std::optional<std::string> key =
      model_discovery_->ResolveEffectiveKey(type, *model, voice, ResolveModelKey(type, side, voice, device));
  if (!key) {
    Log().error(
        "ResolveAndApplyModelKey: {} isMic={} no recognised keys in model metadata — leaving model_params "
        "unchanged",
        GetEnumName(type), IsMic(side));
    // The old keys stay, so the direction can still load what it had.
    return;
  }
  ModelParams updated = MakeUpdatedKeyParams(*model, type, voice, *key);
  if (updated.masculine_key == model->masculine_key && updated.feminine_key == model->feminine_key) return;
  Log().info("ResolveAndApplyModelKey: {} isMic={} gender={} masc='{}' fem='{}' (was masc='{}' fem='{}')",
             GetEnumName(type), IsMic(side), GetEnumName(voice), updated.masculine_key, updated.feminine_key,
             model->masculine_key, model->feminine_key);
  model = std::move(updated);
}

std::string ModelKeys::GetModelKey(VoiceType voice, DeviceType side) const {
  const std::optional<ModelParams>& model = directions_[side].model_params;
  if (!model) return "unknown";
  // An override that names the other voice alone doesn't count, and the model's own key is used.
  if (const auto fixed = Overrides(model->model_type)) {
    if (voice == VoiceType::Feminine && !fixed->feminine.empty()) return fixed->feminine;
    if (voice == VoiceType::Masculine && !fixed->masculine.empty()) return fixed->masculine;
  }
  return voice == VoiceType::Feminine ? model->feminine_key : model->masculine_key;
}

// A missing catalogue counts as one without overrides, so GetModelKey can still answer from
// model_params.
std::optional<ModelConfigOverrides> ModelKeys::Overrides(ModelType type) const {
  return model_discovery_ ? model_discovery_->GetModelConfigOverrides(type) : std::nullopt;
}

// ---- The model in use ------------------------------------------------------------------------------------

std::string ModelKeys::GetModelPath(DeviceType side) const {
  const std::optional<ModelParams>& model = directions_[side].model_params;
  return model ? fs::path_to_string(model->path) : "";
}

std::string ModelKeys::GetModelFile(DeviceType side) const {
  const std::optional<ModelParams>& model = directions_[side].model_params;
  return model ? model->file_name : "unknown";
}

// Goes by the product in use and not by a request. SetInUseModelType must therefore run before a
// load, or the block length is that of the previous product: 100 ms instead of 50 when the
// microphone moves from accent translation to speech enhancement.
int ModelKeys::GetProcBufMs(DeviceType side) const {
  const ModelType type = directions_[side].in_use_model_type;
  if (type == ModelType::LanguageTranslation) return 20;
  return IsMic(side) && type == kAt ? 100 : 50;
}

std::optional<nlohmann::json> ModelKeys::ReadModelMetadata(DeviceType side, const std::string& path) const
    try {
  const ConverterEngine* const engine = directions_.Engine(side);
  if (!engine) {
    Log().warn("ReadModelMetadata: isMic={} engine not initialised", IsMic(side));
    return std::nullopt;
  }
  const std::string text = engine->GetModelMetadata(path);
  if (text.empty()) {
    Log().info("ReadModelMetadata: empty metadata for '{}' — deferring", path);
    return std::nullopt;
  }
  return nlohmann::json::parse(text);
} catch (const std::exception& error) {
  // The handler covers the whole body, so an exception from the engine ends here as well as broken
  // JSON. Callers see one result, no metadata, for each failure.
  Log().warn("ReadModelMetadata: parse failed for '{}': {}", path, error.what());
  return std::nullopt;
}

std::map<ModelType, std::string> ModelKeys::GetModelVersions() const {
  if (!model_discovery_) {
    Log().error("{}: model_discovery_ is null", "GetModelVersions");
    return {};
  }
  std::map<ModelType, std::string> versions;
  for (const ModelType type : {kAt, ModelType::NoiseCancellation, kSe}) {
    // A product without a selected model is left out of the map rather than given an empty
    // version.
    if (const auto model = model_discovery_->GetSelectedModel(type, DeviceType::Microphone))
      versions[type] = model->version.text;
  }
  return versions;
}

// Takes a function instead of returning the record, because the record points to the locals
// `voice` and `overrides`. `use` must finish with these pointers before it returns.
void ModelKeys::WithLoadConfig(const SynthesisParams& request, const nn::SpeakerEmbeddingInfo& user_voice,
                               const std::function<void(const ModelLoadConfig&)>& use) const {
  const DeviceType side = DeviceTypeOf(request.is_mic);
  const nn::SpeakerEmbeddingInfo voice =
      request.is_mic && request.model == kAt ? user_voice : NoSpeakerEmbedding();
  const std::optional<ModelConfigOverrides> overrides = Overrides(request.model);
  ModelLoadConfig::ModelConfig config{.key = GetModelKey(request.gender, side),
                                      .speaker_info = &voice,
                                      .overrides = overrides ? &*overrides : nullptr};
  // A local engine needs the file's path, a remote one the model's name and the voice as text. If
  // a remote product has no model_params, both stay empty and the key is "unknown".
  if (RemoteSDKWrapper::GetInstance().Resolve(request.model) == InferenceType::Local) {
    config.file = GetModelPath(side);
  } else if (const std::optional<ModelParams>& model = directions_[side].model_params) {
    config.ml_model_key = ResolveRemoteModelName(model->ml_model_key, model->dynamic, side, request.gender);
    // A dynamic model gets no embedding, just as its name gets no gender above.
    config.speaker_embedding = ResolveSpeakerEmbedding(voice, model->dynamic);
  }
  use(ModelLoadConfig::ForModel(side, request.model, GetProcBufMs(side), request.enable, std::move(config)));
}

}  // namespace talvo::control
