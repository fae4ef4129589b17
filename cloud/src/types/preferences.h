// What a user has chosen on this endpoint, and the changes that are sent to the account services.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "types/enums.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::types::structs {

// The result of a speaker enrolment: what a model needs to keep the user's own voice. The texts are the
// account service's.
struct SpeakerEnrollmentConfig {
  std::string enabled_at;
  std::string speaker_embedding;
  std::string speaker_embedding_model_version;

  void fields(json::Fields& f);
};

// What the record shares with the one that crosses to the engine half (bridge/records.h).
struct CommonPreferences {
  bool is_at_synthesis_enabled = false;
  bool is_inbound_at_synthesis_enabled = false;
  bool is_nc_synthesis_enabled = false;
  bool is_inbound_nc_synthesis_enabled = false;
  bool is_se_synthesis_enabled = false;
  bool is_inbound_se_synthesis_enabled = false;
  enums::VoiceType voice = enums::VoiceType::Unknown;
  enums::ModelType last_active_tab = enums::ModelType::NoiseCancellation;  // in the application's window
  bool is_speaker_voice_personalized = false;
  bool app_guide_pending = false;
};

struct Preferences : CommonPreferences {
  std::optional<SpeakerEnrollmentConfig> speaker_enrollment;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::types::structs

namespace talvo_sdk::types::enums {

// The value of one preference. JSON shows the bare value.
using ValueType =
    std::variant<bool, std::int32_t, std::string, std::optional<structs::SpeakerEnrollmentConfig>>;

}  // namespace talvo_sdk::types::enums

namespace talvo_sdk::types::structs {

// One changed preference. It can only be written.
struct EndpointPreference {
  std::string preference_key;
  enums::ValueType new_value;
  std::string reason;
  std::string updated_by;

  void fields(json::Fields& f);
};

struct PreferencePayload {
  std::vector<EndpointPreference> preferences;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::types::structs
