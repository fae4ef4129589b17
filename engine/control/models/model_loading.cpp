// The steps of a synthesis request that load its model. Each that gives a bool gives false to refuse the
// request.
#include <algorithm>
#include <exception>
#include <stdexcept>

#include "audio/direction/converter_engine.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/direction.h"
#include "common/files.h"
#include "common/log.h"
#include "control/models/synthesizer.h"

namespace talvo::control {
namespace {

// Carries a synthesis request from the choice of product to the loaded model. Reload sets the
// product in use first, since keys and block lengths depend on it, then LoadModel branches:
// translation goes by its languages, a voice model by its key and file. For a voice model the key
// is resolved, a missing local file is replaced or the request refused, and the engine loads what
// ModelKeys puts together. Exceptions on the way become a refusal. Settings for the crossfade are
// clamped, so a threshold of 1.5 becomes 1.0 and a low gain of 0.2 becomes 0.5.
CrossfadeMixerConfig WithinLimits(CrossfadeMixerConfig config) {
  config.activity_threshold = std::clamp(config.activity_threshold, 0.0F, 1.0F);
  config.lo_gain = std::clamp(config.lo_gain, 0.5F, 5.0F);
  config.ducking_level = std::clamp(config.ducking_level, 0.0F, 1.0F);
  return config;
}

}  // namespace

// The order within the condition matters: SetInUseModelType must run before LoadModel. A refusal
// doesn't take the product in use back, and it returns before on_model_load, so the owner hears of
// no load.
bool Synthesizer::Reload(Request& request) {
  const SynthesisParams& params = request.params;
  try {
    // A product that the user doesn't have loads nothing, and its request goes on.
    if (directions_.SetInUseModelType(request.side, params.model) && !LoadModel(request)) return false;
  } catch (const std::exception& error) {
    Log().error("{}: Failed to load model exception: '{}'", "Synthesis", error.what());
    return false;
  }
  if (callbacks_.on_model_load) {
    // Read after the load, because FallBackToAnotherFile may have put another model, with another
    // version, into the direction.
    const std::optional<ModelParams>& model = request.direction.model_params;
    callbacks_.on_model_load({.model_type = params.model,
                              .is_outbound = params.is_mic,
                              .model_version = model ? model->version.text : "",
                              .is_dynamic = model && model->dynamic});
  }
  return true;
}

bool Synthesizer::LoadModel(Request& request) {
  const SynthesisParams& params = request.params;
  // Translation has no model file or key, so it skips both the resolve and the check for the file.
  if (params.model == ModelType::LanguageTranslation) {
    LoadTranslation(request);
    return true;
  }
  if (request.device_class_changed)
    Log().info("EngineService::Synthesis: Reloading {} model — device class changed",
               GetEnumName(params.model));
  // Must come before LoadVoiceModel, which passes on whatever key model_params holds. This is also
  // where a changed device takes effect on the key.
  model_keys_.ResolveAndApplyModelKey(params.model, request.side, params.gender, params.device);
  if (!HandleMissingModelFile(request)) return false;
  LoadVoiceModel(request);
  return true;
}

// ---- Voice models ----------------------------------------------------------------------------------------

bool Synthesizer::HandleMissingModelFile(const Request& request) {
  const SynthesisParams& params = request.params;
  // A remote product has no file here to miss.
  if (RemoteSDKWrapper::GetInstance().Resolve(params.model) == InferenceType::Remote) return true;
  const std::string path = model_keys_.GetModelPath(request.side);
  if (fs::file_exists(path)) return true;
  Log().warn("Synthesis: Model file not found at '{}' for type:{}, isMic:{}", path, GetEnumName(params.model),
             params.is_mic);
  // The owner is told of the lost file even if another one then takes its place and the request
  // succeeds.
  if (callbacks_.on_model_file_missing) callbacks_.on_model_file_missing();
  if (params.model != ModelType::AccentTranslation) return FallBackToAnotherFile(request);

  // Another file might speak with another accent.
  model_discovery_->RemoveSelectedModel(params.model, request.side);
  if (callbacks_.on_model_missing) callbacks_.on_model_missing(params);
  return false;
}

// Makes the best remaining model both the catalogue's selection and the direction's model, so
// later requests don't come back to the lost file. False means that there is none, and the request
// is refused.
bool Synthesizer::FallBackToAnotherFile(const Request& request) {
  const DeviceType side = request.side;
  const ModelType type = request.params.model;
  const std::optional<ModelParams> best =
      model_discovery_->GetBestModel(type, side, ModelAccent::BASE, ModelAccent::US);
  if (!best) {
    Log().warn("Synthesis: No valid fallback for type:{}, isMic:{}", GetEnumName(type), IsMic(side));
    return false;
  }
  Log().warn("Synthesis: Falling back to '{}' for type:{}, isMic:{}", fs::path_to_string(best->path),
             GetEnumName(type), IsMic(side));
  model_discovery_->ApplyRequestedModel(type, side, best->path);
  request.direction.model_params = best;
  // The new model comes with its own keys, so the resolve done for the old one is lost. It has to
  // follow the assignment, as it writes into model_params.
  model_keys_.ResolveAndApplyModelKey(type, side, request.params.gender, "");
  return true;
}

void Synthesizer::LoadVoiceModel(Request& request) {
  const SynthesisParams& params = request.params;
  model_keys_.WithLoadConfig(params, personalisation_.speaker_embedding_, [&](const ModelLoadConfig& config) {
    request.direction.engine->LoadModel(config);
  });
  // key_changed compares with the key of the previous load, so loaded_key must not be updated
  // before this point. An example: "se_vi_g_vad" loaded and "se_st_vad" now gives true, and the
  // same key again gives false.
  request.new_key = model_keys_.GetModelKey(params.gender, request.side);
  request.key_changed = ModelDiscovery::IsDeviceAwareModelType(params.model) && !request.new_key.empty() &&
                        request.new_key != request.direction.loaded_key;
}

// ---- Language translation --------------------------------------------------------------------------------

void Synthesizer::LoadTranslation(const Request& request) {
  // A copy, since the languages may be dropped below while the request keeps its own.
  SynthesisParams params = request.params;
  if (params.lt_config && !params.lt_config->language_in.empty() && !params.lt_config->language_out.empty()) {
    request.direction.engine->LoadModel(TranslationConfig(params));
    return;
  }
  // A pair with one language missing is as good as none. When enabled it throws, and Reload turns
  // that into a refused request.
  if (params.enable) {
    constexpr const char* kReason =
        "Language Translation requires lt_config with language_in and language_out when enabled";
    Log().error("EngineService::Synthesis: {}", kReason);
    throw std::runtime_error(kReason);
  }
  // Drops a half-filled pair, say "en" and "", along with its conversation and crossfade. The
  // engine then gets empty languages, ready for a later request that names both.
  params.lt_config.reset();
  request.direction.engine->LoadModel(TranslationConfig(params));
  Log().info("EngineService::Synthesis: Language Translation model loaded with empty languages");
}

ModelLoadConfig Synthesizer::TranslationConfig(const SynthesisParams& params) const {
  ModelLoadConfig::LanguageConfig languages{.voice_type = params.gender};
  if (const std::optional<LanguageTranslationConfig>& wish = params.lt_config) {
    languages.language_in = wish->language_in;
    languages.language_out = wish->language_out;
    languages.conversation_id = wish->conversation_id;
    // Without a wish the crossfade keeps the default of LanguageConfig; a given one goes through
    // the limits first.
    if (wish->crossfade_config) languages.crossfade = WithinLimits(*wish->crossfade_config);
  }
  const DeviceType side = DeviceTypeOf(params.is_mic);
  return ModelLoadConfig::ForLanguageTranslation(side, model_keys_.GetProcBufMs(side), params.enable,
                                                 std::move(languages));
}

}  // namespace talvo::control
