// What the account service knows of this endpoint, one user's installation, and of its user.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "types/enums.h"
#include "types/preferences.h"
#include "user/v3/records/envelope.h"
#include "user/v3/records/status.h"
#include "utils/text/times.h"

namespace talvo_sdk::user::v3 {

// ---- The user

struct EndpointDetailsMetadata {
  bool onboarding_pending = false;  // the onboarding form is still to be filled in

  void fields(json::Fields& f);
};

struct EndpointDetails {
  std::string first_name;
  std::string last_name;
  std::string email;
  std::string user_id;
  std::string group_id;
  std::string account_id;
  ActivatedStatus status = ActivatedStatus::Deactivated;
  times::Instant last_updated_at;
  EndpointDetailsMetadata metadata;

  void fields(json::Fields& f);
};

struct EndpointDetailsResponse {
  bool success = false;
  std::uint16_t status_code = 0;
  EndpointDetails data;

  void fields(json::Fields& f);
};

// ---- The user's preferences

// The account service's texts for types::enums::VoiceType, with the same numbers.
enum class VoiceTypeV3 : std::uint8_t { Feminine, Masculine, Unknown };

std::span<const json::EnumName> json_names(VoiceTypeV3);
void read_json(const json::Value& in, VoiceTypeV3& voice);  // null and the empty text are Unknown

struct EndpointPreferences {
  std::string endpoint_id;
  std::string group_id;
  std::string account_id;
  std::optional<types::structs::SpeakerEnrollmentConfig> speaker_enrollment_config;
  bool is_at_synth_enabled = false;
  bool is_inbound_at_synth_enabled = false;
  bool is_nc_synth_enabled = false;
  bool is_inbound_nc_synth_enabled = false;
  bool is_se_synth_enabled = false;
  bool is_inbound_se_synth_enabled = false;
  bool is_lt_synth_enabled = false;
  bool is_inbound_lt_synth_enabled = false;
  VoiceTypeV3 voice = VoiceTypeV3::Unknown;
  types::enums::ModelType last_active_tab = types::enums::ModelType::Unknown;
  bool app_guide_pending = false;

  // What the host is told of them.
  types::structs::Preferences to_preferences() const;

  void fields(json::Fields& f);
};

struct EndpointPreferencesResponse : Envelope<EndpointPreferences> {};

// Answers types::structs::PreferencePayload.
struct UpdateEndpointPreferenceResponse {
  bool success = false;
  std::string message;
  std::uint16_t status_code = 0;

  void fields(json::Fields& f);
};

// ---- The heartbeat

// When each record was last changed on the server.
struct HeartbeatResponseData {
  times::Instant group_features_last_updated_at;
  times::Instant group_settings_last_updated_at;
  times::Instant endpoint_details_last_updated_at;

  void fields(json::Fields& f);
};

struct HeartbeatResponse : Envelope<HeartbeatResponseData> {};

}  // namespace talvo_sdk::user::v3
