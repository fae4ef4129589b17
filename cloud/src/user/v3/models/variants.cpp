// One builder for each product.
#include "user/v3/models/variants.h"

#include "user/v3/log.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::ModelType;
using types::structs::ModelInfo;
using Models = std::vector<ModelInfo>;

// These give the direction a name at the calls, where a bare true or false would say little.
constexpr bool kOutbound = true;
constexpr bool kInbound = false;

// A server runs the model only if there is a remote configuration with a SIP endpoint. A missing
// configuration and an empty endpoint both lead to a download. Accents and the retention limit are
// filled in later by the callers.
ModelInfo variant(ModelType type, bool is_outbound, const std::string& version,
                  const std::optional<RemoteInferencingConfig>& remote = {}) {
  return {.model_type = type,
          .is_outbound = is_outbound,
          .is_download_required = !remote || remote->sip_endpoint.empty(),
          .model_version = version};
}

void add_accent_translation_variant(Models& models, const GroupSettings& settings) {
  const auto& config = settings.at_configuration;
  // A missing configuration is no error: the list stays as it is and the other products are still
  // added.
  if (!config) return log.warn("Accent translation feature enabled but configuration missing");
  const auto add = [&](bool is_outbound, const std::optional<std::string>& version,
                       const std::optional<std::string>& target_accent) {
    // Here a missing version and an empty one both mean that there is no model for this direction;
    // the other direction is not affected.
    if (version.value_or("").empty()) return;
    models.push_back(
        variant(ModelType::AccentTranslation, is_outbound, *version, config->remote_inferencing_config));
    // Both directions share the source accent and differ in the target. With source IND and
    // targets US and UK, the outbound model goes from IND to US and the inbound one from IND to
    // UK.
    models.back().source_accent = config->source_accent;
    models.back().target_accent = target_accent;
  };
  // Outbound comes first here, while add_both_directions begins with inbound. The tests hold both
  // orders fixed.
  add(kOutbound, config->model_version, config->target_accent);
  add(kInbound, config->inbound_model_version, config->inbound_target_accent);
}

// An empty version counts here: the service is asked for it like for any other.
template <typename Configuration>
void add_both_directions(Models& models, ModelType type, const Configuration& config) {
  // Only the presence of the version is asked, so a direction set to "" still gives a model.
  if (config.inbound_model_version) {
    models.push_back(
        variant(type, kInbound, *config.inbound_model_version, config.remote_inferencing_config));
  }
  if (config.outbound_model_version) {
    models.push_back(
        variant(type, kOutbound, *config.outbound_model_version, config.remote_inferencing_config));
  }
}

void add_speech_enhancement_variants(Models& models, const GroupSettings& settings) {
  if (!settings.se_configuration)
    return log.warn("Speech enhancement feature enabled but configuration missing");
  // One template serves this configuration and that of noise cancellation, because the members it
  // reads have the same names in both. Renaming one means renaming the other.
  add_both_directions(models, ModelType::SpeechEnhancement, *settings.se_configuration);
}

void add_noise_cancellation_variants(Models& models, const GroupSettings& settings) {
  if (!settings.nc_configuration)
    return log.warn("Noise cancellation feature enabled but configuration missing");
  add_both_directions(models, ModelType::NoiseCancellation, *settings.nc_configuration);
}

void add_speech_intelligence_variants(Models& models, const GroupSettings& settings) {
  const auto& config = settings.qsi_configuration;
  // Unlike for the other products, a missing configuration is passed over without a warning.
  if (!config) return;
  // These models are outbound and get no remote configuration, so they need a download. An empty
  // version is kept, as in add_both_directions.
  const auto add = [&](ModelType type, const std::optional<std::string>& version) {
    if (version) models.push_back(variant(type, kOutbound, *version));
  };
  add(ModelType::STT, config->stt_model_version);
  add(ModelType::PII, config->pii_model_version);
  add(ModelType::EOC, config->eoc_model_version);
}

}  // namespace

// The features decide which builders run, and each builder then adds what its part of the settings
// names. The order of the calls is the order of the result, which the header promises.
Models model_variants(const GroupFeatures& features, const GroupSettings& settings) {
  Models models;
  if (features.accent_translation) add_accent_translation_variant(models, settings);
  if (features.speech_enhancement) add_speech_enhancement_variants(models, settings);
  if (features.noise_cancellation) add_noise_cancellation_variants(models, settings);
  if (features.speech_intelligence) add_speech_intelligence_variants(models, settings);
  // Done after the builders, so that one limit reaches the models of all products and no builder
  // has to know of it.
  for (ModelInfo& model : models) model.model_retentions_limit = settings.models_retention_limit;
  return models;
}

}  // namespace talvo_sdk::user::v3
