// What a group may use, and how it uses it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "types/models.h"
#include "user/v3/records/envelope.h"
#include "user/v3/records/group_settings.h"
#include "user/v3/records/status.h"
#include "utils/text/times.h"

namespace talvo_sdk::json {
class Value;
}

namespace talvo_sdk::user::v3 {

// The model that serves a feature.
struct Metadata {
  std::optional<std::string> ml_model_key;
  std::optional<std::string> language_code;

  void fields(json::Fields& f);
};

struct ProductFeature {
  Metadata metadata;

  void fields(json::Fields& f);
};

struct AccentTranslation : ProductFeature {};
struct NoiseCancellation : ProductFeature {};
struct LanguageTranslation : ProductFeature {};
struct SpeechEnhancement : ProductFeature {};
struct SpeechIntelligence : ProductFeature {};

// A product that is there may be used.
struct GroupFeatures {
  std::optional<AccentTranslation> accent_translation;
  std::optional<NoiseCancellation> noise_cancellation;
  std::optional<LanguageTranslation> language_translation;
  std::optional<SpeechEnhancement> speech_enhancement;
  std::optional<SpeechIntelligence> speech_intelligence;
  times::Instant last_updated_at;
  // All others that name a model or a language, by their keys in ascending order.
  std::vector<types::structs::SdkFeature> sdk_features;

  void fields(json::Fields& f);
};

void read_json(const json::Value& in, GroupFeatures& features);

struct GroupEntitlementsData {
  std::string group_id;
  std::string group_name;
  std::string account_id;
  Status status = Status::Inactive;
  GroupFeatures features;
  GroupSettings settings;

  void fields(json::Fields& f);
};

struct GroupEntitlementsResponse : Envelope<GroupEntitlementsData> {};

}  // namespace talvo_sdk::user::v3
