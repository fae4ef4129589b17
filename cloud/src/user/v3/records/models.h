// The model files that the account service offers: releases of a version, and models that the group is
// entitled to.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "types/models.h"
#include "user/v3/records/envelope.h"
#include "utils/text/times.h"
#include "utils/text/version.h"

namespace talvo_sdk::user::v3 {

struct DownloadLink {
  std::string link_type;  // the platform: "linux", "mac" or "windows"
  std::string url;
  std::int32_t size_in_mb = 0;
  std::string sha256;
  std::string architecture;

  void fields(json::Fields& f);
};

struct ModelParam {
  std::string param_key;
  std::string param_value;

  void fields(json::Fields& f);
};

// ---- Releases

struct ModelReleasesRequest {
  std::int64_t page = 1;
  std::int64_t per_page = 1;
  std::string query;  // a model version

  void fields(json::Fields& f);
};

struct ModelRelease {
  std::string feature_key;
  std::string feature_name;
  std::string feature_description;
  std::string version;
  std::string version_type;
  std::optional<std::string> ml_model_key;  // for a model that runs on a server
  std::string release_notes;
  times::Instant release_date;
  std::vector<DownloadLink> download_links;  // one for each platform
  text::Version min_app_version;             // the lowest application version that may use the release
  std::vector<ModelParam> params;
  times::Instant created_at;
  times::Instant updated_at;
  std::string created_by;

  void fields(json::Fields& f);
};

struct ModelReleasesResponseData {
  std::vector<ModelRelease> items;

  void fields(json::Fields& f);
};

struct ModelReleasesResponse : Envelope<ModelReleasesResponseData> {};

// ---- Entitled models

struct EntitledModelsRequest {
  std::vector<std::string> ml_model_keys;

  void fields(json::Fields& f);
};

struct EntitledModel {
  std::string feature_key;
  std::string feature_name;
  std::string version;
  std::optional<std::string> ml_model_key;
  std::string parent_feature_key;
  std::vector<DownloadLink> download_links;
  text::Version min_app_version;
  std::vector<ModelParam> params;

  // What the host is told of it.
  types::structs::EntitledModel to_entitled_model() const;

  void fields(json::Fields& f);
};

struct EntitledModelsResponseData {
  std::vector<EntitledModel> items;

  void fields(json::Fields& f);
};

struct EntitledModelsResponse : Envelope<EntitledModelsResponseData> {};

}  // namespace talvo_sdk::user::v3
