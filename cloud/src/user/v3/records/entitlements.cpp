// The fields of the entitlements. The features object is special: the keys in it that no product has are
// further features, and so each of them counts.
#include "user/v3/records/entitlements.h"

#include <map>

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

struct SdkFeatureNode {
  Metadata metadata;

  void fields(json::Fields& f) {
    f.array_may_end_here();
    f.optional("metadata", metadata);
  }
};

std::vector<types::structs::SdkFeature> sdk_features(const json::Members<SdkFeatureNode>& nodes) {
  std::map<std::string, Metadata> last_of_each_key;
  for (const auto& [key, node] : nodes) last_of_each_key.insert_or_assign(key, node.metadata);

  std::vector<types::structs::SdkFeature> features;
  for (const auto& [key, metadata] : last_of_each_key) {
    if (!metadata.ml_model_key && !metadata.language_code) continue;
    features.push_back({key, metadata.ml_model_key.value_or(""), metadata.language_code.value_or("")});
  }
  return features;
}

}  // namespace

void Metadata::fields(json::Fields& f) {
  f.optional("mlModelKey", ml_model_key);
  f.optional("languageCode", language_code);
}

void ProductFeature::fields(json::Fields& f) {
  f.required("metadata", metadata);
}

void GroupFeatures::fields(json::Fields& f) {
  f.optional("accent_translation", accent_translation);
  f.optional("noise_cancellation", noise_cancellation);
  f.optional("language_translation", language_translation);
  f.optional("speech_enhancement", speech_enhancement);
  f.optional("speech_intelligence", speech_intelligence);
  f.required("lastUpdatedAt", last_updated_at);
  f.debug_only("sdk_features", sdk_features);
}

void read_json(const json::Value& in, GroupFeatures& features) {
  json::Members<SdkFeatureNode> nodes;
  json::Fields fields = json::fields_of(features);
  fields.further("further_features", nodes);
  fields.read(in);
  features.sdk_features = sdk_features(nodes);
}

void GroupEntitlementsData::fields(json::Fields& f) {
  f.required("groupId", group_id);
  f.required("groupName", group_name);
  f.required("accountId", account_id);
  f.required("status", status);
  f.required("features", features);
  f.required("settings", settings);
}

}  // namespace talvo_sdk::user::v3
