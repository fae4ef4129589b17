// The fields of the model records, and the version that a model is shown with.
#include "types/models.h"

#include <cctype>
#include <span>
#include <string_view>

#include "types/model_file_name.h"
#include "utils/json/json.h"

namespace talvo_sdk::types::structs {
namespace {

// What may stand before the version in a model's name. The longer ones come first.
std::span<const std::string_view> name_prefixes(const ModelInfo& model) {
  // The arrays must be static because the returned span only points at them; as plain locals they
  // would be gone when the caller reads it.
  static constexpr std::string_view outbound_noise[] = {"nc_outbound_"};
  static constexpr std::string_view inbound_noise[] = {"nc_inbound_"};
  static constexpr std::string_view accent[] = {"accent_translation_"};
  // The caller takes the first prefix that fits. Were "se_" in front, "se_inbound_st_rt_1.0" would
  // give "inbound_st_rt_1.0" and not "1.0".
  static constexpr std::string_view enhancement[] = {"se_inbound_st_rt_", "se_outbound_vi_g_",
                                                     "se_outbound_vi_n_", "se_inbound_st_", "se_"};
  static constexpr std::string_view speech_to_text[] = {"stt_"};
  static constexpr std::string_view personal_data[] = {"pii_"};
  static constexpr std::string_view end_of_call[] = {"eoc_"};
  switch (model.model_type) {
    case enums::ModelType::NoiseCancellation:
      // Both arrays need the same length: with different lengths the conditional would yield a
      // bare pointer, which doesn't convert to a span.
      return model.is_outbound ? outbound_noise : inbound_noise;
    case enums::ModelType::AccentTranslation:
      return accent;
    case enums::ModelType::SpeechEnhancement:
      return enhancement;
    case enums::ModelType::STT:
      return speech_to_text;
    case enums::ModelType::PII:
      return personal_data;
    case enums::ModelType::EOC:
      return end_of_call;
    // These have no known prefix, so the span is empty and model_version is shown whole.
    case enums::ModelType::LanguageTranslation:
    case enums::ModelType::Unknown:
      break;
  }
  return {};
}

}  // namespace

std::string ModelInfo::extract_version_from_path() const {
  if (destination_path) {
    // The parsed parts are views into this string, so it must stay alive until the version has
    // been copied out. The folders are cut off because the expression has to match the entire
    // text.
    const std::string name = destination_path->filename();
    if (const auto parts = ModelFileName::parse(name)) return std::string(parts->version);
  }
  for (const std::string_view prefix : name_prefixes(*this)) {
    if (!model_version.starts_with(prefix)) continue;
    // Letters at the end mark a variant: "nc_outbound_2.1.0Q" is 2.1.0.
    std::string version = model_version.substr(prefix.size());
    while (!version.empty() && std::isalpha(static_cast<unsigned char>(version.back()))) version.pop_back();
    // A model_version that is nothing but its prefix gives an empty text here, not the full name.
    return version;
  }
  // Letters at the end are cut only after a prefix has matched: "lt_1.0b" comes back unchanged.
  return model_version;
}

// Keys and their order are the stored JSON form, so renaming a key breaks records already on disk.
void ModelInfo::fields(json::Fields& f) {
  f.required("model_type", model_type);
  f.required("is_outbound", is_outbound);
  f.required("is_download_required", is_download_required);
  f.required("model_version", model_version);
  f.optional("download_url", download_url).shown_without_query();
  f.optional("destination_path", destination_path);
  f.optional("expected_sha256", expected_sha256);
  f.optional("source_accent", source_accent);
  f.optional("target_accent", target_accent);
  f.required("model_retentions_limit", model_retentions_limit);
  // An empty key is left out of the JSON altogether, whereas the optional fields above are written
  // as null.
  f.optional("ml_model_key", ml_model_key).leave_out_empty();
  // A record without this key keeps the member's initial value, true. An explicit null is an
  // error.
  f.defaulted("is_dynamic", is_dynamic);
}

void SelectedModelsEventData::fields(json::Fields& f) {
  f.debug_only("models", models);
}

void EntitledModelDownloadLink::fields(json::Fields& f) {
  f.debug_only("link_type", link_type);
  // Debug texts drop what follows the question mark, since a signature may stand there.
  f.debug_only("url", url).shown_without_query();
  f.debug_only("size_in_mb", size_in_mb);
  f.debug_only("sha256", sha256);
}

void EntitledModelParam::fields(json::Fields& f) {
  f.debug_only("param_key", param_key);
  f.debug_only("param_value", param_value);
}

void EntitledModel::fields(json::Fields& f) {
  f.debug_only("feature_key", feature_key);
  f.debug_only("feature_name", feature_name);
  f.debug_only("version", version);
  f.debug_only("ml_model_key", ml_model_key);
  f.debug_only("parent_feature_key", parent_feature_key);
  f.debug_only("download_links", download_links);
  f.debug_only("min_app_version", min_app_version);
  f.debug_only("params", params);
}

void SdkFeature::fields(json::Fields& f) {
  f.debug_only("feature_key", feature_key);
  f.debug_only("ml_model_key", ml_model_key);
  f.debug_only("language_code", language_code);
}

void SdkFeatures::fields(json::Fields& f) {
  f.debug_only("sdk_features", sdk_features);
}

void ModelDownloadEventTelemetryProperties::fields(json::Fields& f) {
  f.required("FileName", file_name);
}

void ModelDownloadEventTelemetryData::fields(json::Fields& f) {
  f.required("name", name);
  f.required("properties", properties);
}

void ModelDownloadEventTelemetryBody::fields(json::Fields& f) {
  f.required("data", data);
}

}  // namespace talvo_sdk::types::structs
