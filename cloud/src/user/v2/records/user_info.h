// An agent as the older account service describes one, and the record in which the client keeps that.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "types/events.h"
#include "utils/text/times.h"

namespace talvo_sdk::user::v2 {

struct AutoUpdateConfig {
  bool app_update_available = false;
  bool model_update_available = false;
  bool is_at_model_ready = false;

  void fields(json::Fields& f);
};

// What the workspace allows the agent. Each heartbeat brings it anew.
struct AppV2Config {
  bool auto_configuration = false;  // the SDK's microphone and speaker are the default ones
  bool is_synthesis_toggle_ability_enabled = false;
  bool is_incoming_synth_ability_enabled_v2 = false;
  std::optional<bool> requested_synth_state;
  std::optional<bool> requested_incoming_synth_state;
  bool show_incompatibility_messages = false;
  bool is_volume_optimization_enabled = false;
  bool is_volume_change_enabled = false;
  bool is_voice_personalisation_enabled = false;
  std::optional<bool> is_mic_mute_allowed;
  std::optional<bool> is_speaker_mute_allowed;
  std::optional<AutoUpdateConfig> auto_update;
  types::structs::WidgetConfiguration widget_configuration;
  bool auto_enable_talvo_on_launch = false;
  bool is_voice_selection_disabled = false;

  void fields(json::Fields& f);
};

// What the agent has chosen.
struct AgentPreferences {
  std::int32_t agent_preference_id = 0;
  types::enums::VoiceType agent_voice = types::enums::VoiceType::Unknown;
  bool is_auto_login_enabled = false;
  bool is_feedback_submission_enabled = false;
  bool is_synthesis_enabled = false;  // the agent's one product, whichever that is
  bool is_incoming_synthesis_enabled = false;
  std::optional<types::structs::SpeakerEnrollmentConfig> speaker_enrollment;

  void fields(json::Fields& f);
};

struct AgentInfo {
  AppV2Config app_config;
  AgentPreferences agent_preferences;
  std::int32_t agent_id = 0;
  bool is_disabled = false;
  std::int32_t team_id = 0;
  std::int32_t workspace_id = 0;
  std::string agent_name;
  times::Instant created_at_utc;
  std::optional<times::Instant> last_seen_utc;
  std::string login_id;
  bool is_password_temporary = false;

  void fields(json::Fields& f);
};

// The logged-in agent. It is also stored, for the cached login.
struct UserV2Info {
  std::string login_id;
  std::string workspace_key;
  types::enums::ModelType model_type = types::enums::ModelType::Unknown;  // the agent's one product
  // An agent with accent translation may cancel noise in its place. The service has no switch for that.
  bool is_fallback_nc_synthesis_enabled = true;
  AgentInfo agent_info;
  std::vector<types::structs::ModelInfo>
      selected_models;  // only in the record that is stored at the SDK's end

  // What the host is told of it.
  types::structs::Settings to_settings() const;
  types::structs::Preferences to_preferences() const;
  types::structs::HeartbeatEventData to_heartbeat_data() const;
  types::structs::ActivationEventData to_activation_data() const;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::user::v2
