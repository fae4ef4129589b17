// The fields of the group's settings.
#include "types/settings.h"

#include "utils/json/json.h"

namespace talvo_sdk::types::structs {

void LanguageAttributes::fields(json::Fields& f) {
  f.required("code", code);
  f.required("name", name);
  f.required("isBeta", is_beta);
}

void LtTranscriptionConfig::fields(json::Fields& f) {
  f.required("displaySourceLanguage", display_source_language);
  f.required("displayTargetLanguage", display_target_language);
}

void LtAudioCrossfadeConfig::fields(json::Fields& f) {
  f.required("isEnabled", is_enabled);
  f.required("crossfadeInMs", crossfade_in_ms);
  f.required("crossfadeOutMs", crossfade_out_ms);
  f.required("crossfadeActivityThreshold", crossfade_activity_threshold);
  f.required("crossfadeLowGain", crossfade_low_gain);
  f.defaulted("crossfadeDuckingLevel", crossfade_ducking_level);
}

void LtConfiguration::fields(json::Fields& f) {
  f.required("ltAvailableLanguages", lt_available_languages);
  f.required("ltIgnoredWordsGlossary", lt_ignored_words_glossary);
  f.required("ltInboundDefaultSourceLanguage", lt_inbound_default_source_language);
  f.required("ltInboundDefaultTargetLanguage", lt_inbound_default_target_language);
  f.required("ltInboundTranscriptionConfig", lt_inbound_transcription_config);
  f.required("ltDefaultSourceLanguage", lt_default_source_language);
  f.required("ltDefaultTargetLanguage", lt_default_target_language);
  f.required("ltTranscriptionConfig", lt_transcription_config);
  f.defaulted("isLtDataSharingEnabled", is_lt_data_sharing_enabled);
  f.defaulted("sipEndpoint", sip_endpoint);
  f.optional("ltAudioCrossfadeConfig", lt_audio_crossfade_config);
  f.defaulted("ltDisplayTranslationLatency", lt_display_translation_latency);
  f.defaulted("hideOutputTextBoundary", hide_output_text_boundary);
  f.defaulted("disableAgentTts", disable_agent_tts);
}

void QsiConfiguration::fields(json::Fields& f) {
  f.defaulted("qsiActionItems", qsi_action_items);
  f.defaulted("qsiDiscussionPoints", qsi_discussion_points);
  f.defaulted("qsiFraudAlerts", qsi_fraud_alerts);
  f.defaulted("qsiFreeTextNotes", qsi_free_text_notes);
  f.optional("sttModelVersion", stt_model_version);
  f.optional("piiModelVersion", pii_model_version);
  f.optional("eocModelVersion", eoc_model_version);
  f.optional("inboundModelParameters", inbound_model_parameters);
  f.optional("outboundModelParameters", outbound_model_parameters);
}

void WidgetConfiguration::fields(json::Fields& f) {
  f.required("isWidgetEnabled", is_widget_enabled);
  f.required("isWidgetCloseable", is_widget_closeable);
}

void MicrophoneVolumeConfiguration::fields(json::Fields& f) {
  f.required("isMicrophoneVolumeAdjustmentEnabled", is_microphone_volume_adjustment_enabled);
  f.required("isSyncWithSelectedMicrophone", is_sync_with_selected_microphone);
}

void SpeakerVolumeConfiguration::fields(json::Fields& f) {
  f.required("isSpeakerVolumeAdjustmentEnabled", is_speaker_volume_adjustment_enabled);
  f.required("isSyncWithSelectedSpeaker", is_sync_with_selected_speaker);
}

void DownloadPreferences::fields(json::Fields& f) {
  f.required("startTime", start_time);
  f.required("endTime", end_time);
  f.required("networkThrottleSpeedInKbps", network_throttle_speed_in_kbps);
}

void Settings::fields(json::Fields& f) {
  f.debug_only("is_toggle_ability_enabled", is_toggle_ability_enabled);
  f.debug_only("is_stream_control_enabled", is_stream_control_enabled);
  f.debug_only("is_incoming_nc_synthesis_ability_enabled", is_incoming_nc_synthesis_ability_enabled);
  f.debug_only("is_incoming_se_synthesis_ability_enabled", is_incoming_se_synthesis_ability_enabled);
  f.debug_only("se_outbound_parameters", se_outbound_parameters);
  f.debug_only("se_inbound_parameters", se_inbound_parameters);
  f.debug_only("is_outgoing_at_synthesis_ability_enabled", is_outgoing_at_synthesis_ability_enabled);
  f.debug_only("is_incoming_at_synthesis_ability_enabled", is_incoming_at_synthesis_ability_enabled);
  f.debug_only("at_outbound_parameters", at_outbound_parameters);
  f.debug_only("at_inbound_parameters", at_inbound_parameters);
  f.debug_only("outbound_requested_synthesis_state", outbound_requested_synthesis_state);
  f.debug_only("inbound_requested_synthesis_state", inbound_requested_synthesis_state);
  f.debug_only("enable_talvo_mic_by_default", enable_talvo_mic_by_default);
  f.debug_only("enable_talvo_speaker_by_default", enable_talvo_speaker_by_default);
  f.debug_only("is_volume_optimization_enabled", is_volume_optimization_enabled);
  f.debug_only("is_echo_cancellation_enabled", is_echo_cancellation_enabled);
  f.debug_only("is_mic_mute_allowed", is_mic_mute_allowed);
  f.debug_only("is_speaker_mute_allowed", is_speaker_mute_allowed);
  f.debug_only("is_voice_personalization_enabled", is_voice_personalization_enabled);
  f.debug_only("is_hear_your_voice_enabled", is_hear_your_voice_enabled);
  f.debug_only("is_feedback_submission_enabled", is_feedback_submission_enabled);
  f.debug_only("time_zone", time_zone);
  f.debug_only("widget_config", widget_config);
  f.debug_only("download_preferences", download_preferences);
  f.debug_only("lt_configuration", lt_configuration);
  f.debug_only("auto_enable_talvo_on_launch", auto_enable_talvo_on_launch);
  f.debug_only("is_speech_intelligence_enabled", is_speech_intelligence_enabled);
  f.debug_only("qsi_configuration", qsi_configuration);
  f.debug_only("is_voice_selection_disabled", is_voice_selection_disabled);
  f.debug_only("app_config_cdn_url", app_config_cdn_url).shown_without_query();
  f.debug_only("settings_last_updated_at", settings_last_updated_at);
  f.debug_only("microphone_volume_configuration", microphone_volume_configuration);
  f.debug_only("speaker_volume_configuration", speaker_volume_configuration);
  f.debug_only("at_remote_inferencing_sip_endpoint", at_remote_inferencing_sip_endpoint);
  f.debug_only("nc_remote_inferencing_sip_endpoint", nc_remote_inferencing_sip_endpoint);
  f.debug_only("at_remote_inferencing_config_set", at_remote_inferencing_config_set);
  f.debug_only("nc_remote_inferencing_config_set", nc_remote_inferencing_config_set);
  f.debug_only("se_remote_inferencing_sip_endpoint", se_remote_inferencing_sip_endpoint);
  f.debug_only("se_remote_inferencing_config_set", se_remote_inferencing_config_set);
}

}  // namespace talvo_sdk::types::structs
