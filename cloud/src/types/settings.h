// What the administrators of a group have set for its users, as the account services deliver it.
//
// Texts such as time zones, time windows and model parameters are passed on as they came; only the code that
// uses one reads more into it.
//
// The records that cross to the engine half have no optional members (bridge/records.h). What both forms of a
// record share stands in a Common... record of its own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::types::structs {

// ---- Language translation

struct LanguageAttributes {
  std::string code;  // "en-US"
  std::string name;
  bool is_beta = false;

  void fields(json::Fields& f);
};

// Which transcripts the user sees.
struct LtTranscriptionConfig {
  bool display_source_language = false;
  bool display_target_language = false;

  void fields(json::Fields& f);
};

// How translated speech is faded in and out over the user's own voice.
struct LtAudioCrossfadeConfig {
  bool is_enabled = false;
  std::int64_t crossfade_in_ms = 0;
  std::int64_t crossfade_out_ms = 0;
  double crossfade_activity_threshold = 0;
  double crossfade_low_gain = 0;
  double crossfade_ducking_level = 0.2;

  void fields(json::Fields& f);
};

// "Inbound" is the speech of the far party; the other languages are those of the user.
struct CommonLtConfiguration {
  std::vector<LanguageAttributes> lt_available_languages;
  std::vector<std::string> lt_ignored_words_glossary;  // words that stay as they are
  std::string lt_inbound_default_source_language;
  std::string lt_inbound_default_target_language;
  LtTranscriptionConfig lt_inbound_transcription_config;
  std::string lt_default_source_language;
  std::string lt_default_target_language;
  LtTranscriptionConfig lt_transcription_config;
  bool is_lt_data_sharing_enabled = false;
  std::string sip_endpoint;  // of the remote translation service
  bool lt_display_translation_latency = false;
  bool hide_output_text_boundary = true;
  bool disable_agent_tts = false;
};

struct LtConfiguration : CommonLtConfiguration {
  std::optional<LtAudioCrossfadeConfig> lt_audio_crossfade_config;

  void fields(json::Fields& f);
};

// ---- Speech intelligence

struct QsiConfiguration {
  bool qsi_action_items = false;
  bool qsi_discussion_points = false;
  bool qsi_fraud_alerts = false;
  bool qsi_free_text_notes = false;
  std::optional<std::string> stt_model_version;
  std::optional<std::string> pii_model_version;
  std::optional<std::string> eoc_model_version;
  std::optional<std::string> inbound_model_parameters;
  std::optional<std::string> outbound_model_parameters;

  void fields(json::Fields& f);
};

// ---- The application and its devices

struct WidgetConfiguration {
  bool is_widget_enabled = false;
  bool is_widget_closeable = false;

  void fields(json::Fields& f);
};

struct MicrophoneVolumeConfiguration {
  bool is_microphone_volume_adjustment_enabled = false;
  bool is_sync_with_selected_microphone = false;

  void fields(json::Fields& f);
};

struct SpeakerVolumeConfiguration {
  bool is_speaker_volume_adjustment_enabled = false;
  bool is_sync_with_selected_speaker = false;

  void fields(json::Fields& f);
};

// When in the day and how fast model files are downloaded.
struct DownloadPreferences {
  std::string start_time;
  std::string end_time;
  std::int32_t network_throttle_speed_in_kbps = 0;

  void fields(json::Fields& f);
};

// ---- All of it

struct CommonSettings {
  bool is_toggle_ability_enabled = false;  // the user may switch the voice features on and off
  bool is_stream_control_enabled = false;
  bool is_incoming_nc_synthesis_ability_enabled = false;
  bool is_incoming_se_synthesis_ability_enabled = false;
  std::string se_outbound_parameters;
  std::string se_inbound_parameters;
  bool is_outgoing_at_synthesis_ability_enabled = false;
  bool is_incoming_at_synthesis_ability_enabled = false;
  std::string at_outbound_parameters;
  std::string at_inbound_parameters;
  bool enable_talvo_mic_by_default = false;
  bool enable_talvo_speaker_by_default = false;
  bool is_volume_optimization_enabled = false;
  bool is_echo_cancellation_enabled = false;
  bool is_mic_mute_allowed = false;
  bool is_speaker_mute_allowed = false;
  bool is_voice_personalization_enabled = false;
  bool is_hear_your_voice_enabled = false;
  bool is_feedback_submission_enabled = false;
  std::string time_zone;
  WidgetConfiguration widget_config;
  DownloadPreferences download_preferences;
  bool auto_enable_talvo_on_launch = false;
  bool is_speech_intelligence_enabled = false;
  bool is_voice_selection_disabled = false;
  std::string app_config_cdn_url;
  std::string settings_last_updated_at;
  MicrophoneVolumeConfiguration microphone_volume_configuration;
  SpeakerVolumeConfiguration speaker_volume_configuration;
  std::string at_remote_inferencing_sip_endpoint;
  std::string nc_remote_inferencing_sip_endpoint;
  bool at_remote_inferencing_config_set = false;
  bool nc_remote_inferencing_config_set = false;
  std::string se_remote_inferencing_sip_endpoint;
  bool se_remote_inferencing_config_set = false;
};

struct OptionalSettings {
  std::optional<bool> outbound_requested_synthesis_state;  // on or off, when the group asks for one
  std::optional<bool> inbound_requested_synthesis_state;
  std::optional<LtConfiguration> lt_configuration;
  std::optional<QsiConfiguration> qsi_configuration;
};

struct Settings : CommonSettings, OptionalSettings {
  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::types::structs
