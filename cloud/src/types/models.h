// Model files: those that a user needs, and those that the group is entitled to.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "types/enums.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::types::structs {

// One model file, shipped with the application or downloaded. Also kept as JSON in the stored user record.
struct ModelInfo {
  enums::ModelType model_type = enums::ModelType::Unknown;
  bool is_outbound = false;  // works on the microphone's sound
  bool is_download_required = false;
  std::string model_version;  // "1.2.3", or a name such as "nc_outbound_1.2.3"
  std::optional<std::string> download_url;
  std::optional<std::filesystem::path> destination_path;  // where the file is or will be
  std::optional<std::string> expected_sha256;             // base64 of the digest
  std::optional<std::string> source_accent;
  std::optional<std::string> target_accent;
  std::uint32_t model_retentions_limit = 0;  // how many versions stay on disk
  std::optional<std::string> ml_model_key;   // the account service's name for the model
  bool is_dynamic = true;                    // lives in the folder of downloaded models

  // The version to show: that in the name of the file, else what model_version says without its prefix.
  std::string extract_version_from_path() const;

  void fields(json::Fields& f);
};

// The models chosen for a user after a login or heartbeat.
struct SelectedModelsEventData {
  std::vector<ModelInfo> models;

  void fields(json::Fields& f);
};

// ---- Entitlements

struct EntitledModelDownloadLink {
  std::string link_type;
  std::string url;
  std::int32_t size_in_mb = 0;
  std::string sha256;

  void fields(json::Fields& f);
};

struct EntitledModelParam {
  std::string param_key;
  std::string param_value;

  void fields(json::Fields& f);
};

struct EntitledModel {
  std::string feature_key;
  std::string feature_name;
  std::string version;
  std::string ml_model_key;
  std::string parent_feature_key;
  std::vector<EntitledModelDownloadLink> download_links;
  std::string min_app_version;  // the lowest application version that may use the model
  std::vector<EntitledModelParam> params;

  void fields(json::Fields& f);
};

// A feature that the group may use.
struct SdkFeature {
  std::string feature_key;
  std::string ml_model_key;   // the model that serves it
  std::string language_code;  // hosts see this text as the parent feature's key

  void fields(json::Fields& f);
};

struct SdkFeatures {
  std::vector<SdkFeature> sdk_features;

  void fields(json::Fields& f);
};

// ---- What telemetry hears of a download

struct ModelDownloadEventTelemetryProperties {
  std::string file_name;

  void fields(json::Fields& f);
};

struct ModelDownloadEventTelemetryData {
  std::string name;  // of the event
  ModelDownloadEventTelemetryProperties properties;

  void fields(json::Fields& f);
};

struct ModelDownloadEventTelemetryBody {
  ModelDownloadEventTelemetryData data;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::types::structs
