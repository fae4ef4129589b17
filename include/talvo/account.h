// Who is logged in, and what the user's group allows: the records of logins, logouts and heartbeats.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "talvo/enums.h"

namespace talvo {

// ---- Results ---------------------------------------------------------------------------------------------

struct SdkResult {
  bool success = false;
  SdkErrorType error_type = SdkErrorType::UNKNOWN_FAILURE;  // has a meaning only after a failure
  std::string message;                                      // for people
};

// The message means nothing when the host itself has logged the user out.
struct DeactivationEventData : SdkResult {};
struct OnboardingEventData : SdkResult {};
struct SendPasscodeEventData : SdkResult {};

struct FeedbackEventData {
  bool success = false;
};

struct HealthCheckEventData {
  bool heartbeat_succeeded = false;
};

// ---- User and group --------------------------------------------------------------------------------------

struct UserInfo {
  std::string id;
  std::string first_name;
  std::string last_name;
  bool onboarding_pending = false;  // the user has not sent the onboarding form yet
};

struct GroupInfo {
  std::string id;
  std::string name;
};

// What the user has chosen. "Inbound" is the speaker's direction; the others are the microphone's.
struct Preferences {
  bool is_at_synthesis_enabled = false;  // accent translation
  bool is_inbound_at_synthesis_enabled = false;
  bool is_nc_synthesis_enabled = false;  // noise cancellation
  bool is_inbound_nc_synthesis_enabled = false;
  bool is_se_synthesis_enabled = false;  // speech enhancement
  bool is_inbound_se_synthesis_enabled = false;
  VoiceType voice = VoiceType::Feminine;
  ModelType last_active_tab = ModelType::NoiseCancellation;  // the product that the user last looked at
  bool is_speaker_voice_personalized = false;                // the user's own voice is enrolled
  bool app_guide_pending = false;                            // the guide through the program wasn't shown yet
};

// ---- Ways to log in --------------------------------------------------------------------------------------

struct AuthConfig {
  AuthenticationMechanism mechanism = AuthenticationMechanism::Unknown;
  std::string idp_id;  // the identity provider, if there is one
};

struct AppConfig {
  std::vector<AuthConfig> default_authentication_modes;
  AuthConfig endpoint_authentication_mode;  // of this machine
};

struct InstallerIdVerifyData {
  SdkResult result;
  std::string installer_id;
  std::string idp_connection_string;  // names the identity provider's connection to the login page
  AppConfig app_config;
  UserProfileType user_profile_type = UserProfileType::Unknown;
};

// ---- Settings of the group -------------------------------------------------------------------------------

struct LanguageAttributes {
  std::string language_code;  // such as en-US
  std::string display_text;
  bool is_beta = false;
};

struct LtTranscriptionConfig {
  bool display_source_language = false;  // show what was said
  bool display_target_language = false;  // show the translation
};

// The group's wishes for CrossfadeMixerConfig.
struct LtAudioCrossfadeConfig {
  bool is_enabled = false;
  std::int32_t crossfade_in_ms = 0;
  std::int32_t crossfade_out_ms = 0;
  float crossfade_activity_threshold = 0;
  float crossfade_low_gain = 0;
  float crossfade_ducking_level = 0;
};

// Language translation.
struct LtConfiguration {
  std::vector<LanguageAttributes> lt_available_languages;
  std::string lt_inbound_default_source_language;
  std::string lt_inbound_default_target_language;
  LtTranscriptionConfig lt_inbound_transcription_config;
  std::string lt_default_source_language;
  std::string lt_default_target_language;
  LtTranscriptionConfig lt_transcription_config;
  std::optional<LtAudioCrossfadeConfig> lt_audio_crossfade_config;
  bool lt_display_translation_latency = false;
};

// Speech intelligence: transcripts of calls and what is made of them.
struct QsiConfiguration {
  bool qsi_action_items = false;
  bool qsi_discussion_points = false;
  bool qsi_fraud_alerts = false;
  bool qsi_free_text_notes = false;
  std::optional<std::string> stt_model_version;
  std::optional<std::string> pii_model_version;
  std::optional<std::string> eoc_model_version;
  std::optional<std::string> inbound_model_parameters;  // key of the model that finds speech, per direction
  std::optional<std::string> outbound_model_parameters;
};

struct WidgetConfiguration {
  bool is_widget_enabled = false;
  bool is_widget_closeable = false;
};

// "Ability" tells what the user may switch, "incoming" is the speaker's direction, "outgoing" the
// microphone's.
struct Settings {
  bool is_toggle_ability_enabled = false;
  bool is_incoming_nc_synthesis_ability_enabled = false;
  bool is_incoming_se_synthesis_ability_enabled = false;
  bool is_outgoing_at_synthesis_ability_enabled = true;
  bool is_incoming_at_synthesis_ability_enabled = false;
  std::optional<bool> outbound_requested_synthesis_state;  // what the administrator wants, if anything
  std::optional<bool> inbound_requested_synthesis_state;
  bool enable_talvo_mic_by_default = false;
  bool enable_talvo_speaker_by_default = false;
  bool is_volume_optimization_enabled = false;
  bool is_echo_cancellation_enabled = false;
  bool is_volume_change_enabled = false;  // the SDK may adjust the volume of the microphone or the speaker
  bool is_mic_mute_allowed = false;
  bool is_speaker_mute_allowed = false;
  bool is_voice_personalization_enabled = false;  // users may enrol their voice
  bool is_hear_your_voice_enabled = true;         // users may listen to their converted voice
  bool is_feedback_submission_enabled = false;
  std::string time_zone;
  WidgetConfiguration widget_config;
  std::optional<LtConfiguration> lt_configuration;  // present when the group has language translation
  bool auto_enable_talvo_on_launch = false;
  bool is_speech_intelligence_enabled = false;
  std::optional<QsiConfiguration> qsi_configuration;
  bool is_voice_selection_disabled = false;
};

// ---- Logins and heartbeats -------------------------------------------------------------------------------

struct ActivationEventData {
  SdkResult result;
  std::string machine_name;
  std::string preferred_mic_uid;  // device identifiers
  std::string preferred_spkr_uid;
  bool is_talvo_device_found = false;
  UserInfo user_info;
  GroupInfo group_info;
  std::vector<ModelType> features;  // products that the group has
  Settings settings;
  Preferences preferences;
  std::string workspace_key;  // from here on: known only for users of the older account service
  std::string login_id;
  std::int32_t agent_id = 0;
  std::int32_t team_id = 0;
  std::int32_t workspace_id = 0;
};

// Fresh data of the logged-in user's group.
struct HeartbeatEventData {
  UserInfo user_info;
  GroupInfo group_info;
  std::vector<ModelType> features;
  Settings settings;
};

// ---- Models and updates ----------------------------------------------------------------------------------

struct EntitledModelDownloadLink {
  std::string type;
  std::string url;
  std::int64_t size_in_mb = 0;
  std::string sha256;
};

struct EntitledModelParam {
  std::string param_key;
  std::string param_value;
};

// A model that the user may run. No operation gives one: the SDK itself asks when a host wants a processor.
struct EntitledModel {
  std::string feature_key;
  std::string feature_name;
  std::string version;
  std::string ml_model_key;  // goes into AudioAttributes::model_name
  std::string parent_feature_key;
  std::vector<EntitledModelDownloadLink> download_links;
  std::string min_app_version;
  std::vector<EntitledModelParam> params;
};

// A new version of the host's program.
struct AutoUpdateEventData {
  bool is_update_available = false;
  std::string version;
  std::string reserved_text;  // always empty
  std::string download_url;
  std::string sha_256_hash;
  std::int32_t force_update_days = 0;
  std::int32_t network_throttle_speed_in_kbps = 0;  // the download must not be faster
  std::string start_time;                           // of the daily time in which it may run
  std::string end_time;
  std::int64_t reserved_value = 0;  // always 0
};

}  // namespace talvo
