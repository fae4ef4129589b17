// The fields of the model records, and what the host is told of an entitled model.
#include "user/v3/records/models.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {

void DownloadLink::fields(json::Fields& f) {
  f.required("type", link_type);
  f.required("url", url).shown_without_query();
  f.required("sizeInMb", size_in_mb);
  f.array_may_end_here();
  f.defaulted("sha256", sha256);
  f.defaulted("architecture", architecture);
}

void ModelParam::fields(json::Fields& f) {
  f.required("paramKey", param_key);
  f.required("paramValue", param_value);
}

void ModelReleasesRequest::fields(json::Fields& f) {
  f.required("page", page);
  f.required("perPage", per_page);
  f.required("query", query);
}

void ModelRelease::fields(json::Fields& f) {
  f.required("featureKey", feature_key);
  f.required("featureName", feature_name);
  f.defaulted("featureDescription", feature_description);
  f.required("version", version);
  f.required("versionType", version_type);
  f.optional("mlModelKey", ml_model_key);
  f.required("releaseNotes", release_notes);
  f.required("releaseDate", release_date);
  f.required("downloadLinks", download_links);
  f.required("minAppVersion", min_app_version);
  f.required("params", params);
  f.required("createdAt", created_at);
  f.required("updatedAt", updated_at);
  f.required("createdBy", created_by);
}

void ModelReleasesResponseData::fields(json::Fields& f) {
  f.required("items", items);
}

void EntitledModelsRequest::fields(json::Fields& f) {
  f.required("mlModelKeys", ml_model_keys);
}

void EntitledModel::fields(json::Fields& f) {
  f.required("featureKey", feature_key);
  f.required("featureName", feature_name);
  f.required("version", version);
  f.optional("mlModelKey", ml_model_key);
  f.defaulted("parentFeatureKey", parent_feature_key);
  f.required("downloadLinks", download_links);
  f.required("minAppVersion", min_app_version);
  f.required("params", params);
}

types::structs::EntitledModel EntitledModel::to_entitled_model() const {
  types::structs::EntitledModel model{
      .feature_key = feature_key,
      .feature_name = feature_name,
      .version = version,
      .ml_model_key = ml_model_key.value_or(""),
      .parent_feature_key = parent_feature_key,
      .min_app_version = min_app_version.to_string(),
  };
  for (const DownloadLink& link : download_links) {
    model.download_links.push_back({link.link_type, link.url, link.size_in_mb, link.sha256});
  }
  for (const ModelParam& param : params) model.params.push_back({param.param_key, param.param_value});
  return model;
}

void EntitledModelsResponseData::fields(json::Fields& f) {
  f.required("items", items);
}

}  // namespace talvo_sdk::user::v3
