// The C form of each record. Each function first takes the record apart, which only counts its fields, then reads
// them by name and fills all of the C form: a field that is forgotten on either side doesn't compile.
#include "c_api/records.h"

#include <utility>

// A record has the same fields in both languages, but that C counts the elements of a list in a field of its
// own.
#define FIELD(name) .name = block(from.name)
#define LIST(name) .name = block(from.name), .name##_count = from.name.size()
#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wmissing-field-initializers"

namespace talvo::c_api {

// Both languages count their enumerations from 0, so they agree when they do on the last value.
static_assert(TALVO_ENVIRONMENT_PROD == static_cast<int>(EnvironmentType::prod));
static_assert(TALVO_MODEL_UNKNOWN == static_cast<int>(ModelType::Unknown));
static_assert(TALVO_DEVICE_SPEAKER == static_cast<int>(DeviceType::Speaker));
static_assert(TALVO_PIPELINE_NOT_RUNNING == static_cast<int>(PipelineState::NOT_RUNNING));
static_assert(TALVO_TRANSCRIPT_TRANSCRIPTION == static_cast<int>(TranscriptType::TRANSCRIPTION));
static_assert(TALVO_ERROR_UNKNOWN_FAILURE == static_cast<int>(SdkErrorType::UNKNOWN_FAILURE));
static_assert(TALVO_VOICE_UNKNOWN == static_cast<int>(VoiceType::Unknown));
static_assert(TALVO_VOICE_PERSONALISATION_AUTO == static_cast<int>(VoicePersonalisationType::Auto));
static_assert(TALVO_SYNTHESIS_NONE == static_cast<int>(SynthesisContext::None));

talvo_sdk_result ToC(const SdkResult& from, Block& block) {
  [[maybe_unused]] const auto& [success, error_type, message] = from;
  return {FIELD(success), FIELD(error_type), FIELD(message)};
}

talvo_feedback_event_data ToC(const FeedbackEventData& from, Block& block) {
  [[maybe_unused]] const auto& [success] = from;
  return {FIELD(success)};
}

static talvo_user_info ToC(const UserInfo& from, Block& block) {
  [[maybe_unused]] const auto& [id, first_name, last_name, onboarding_pending] = from;
  return {FIELD(id), FIELD(first_name), FIELD(last_name), FIELD(onboarding_pending)};
}

static talvo_group_info ToC(const GroupInfo& from, Block& block) {
  [[maybe_unused]] const auto& [id, name] = from;
  return {FIELD(id), FIELD(name)};
}

static talvo_preferences ToC(const Preferences& from, Block& block) {
  [[maybe_unused]] const auto& [is_at_synthesis_enabled, is_inbound_at_synthesis_enabled,
                                is_nc_synthesis_enabled, is_inbound_nc_synthesis_enabled,
                                is_se_synthesis_enabled, is_inbound_se_synthesis_enabled, voice,
                                last_active_tab, is_speaker_voice_personalized, app_guide_pending] = from;
  return {FIELD(is_at_synthesis_enabled),
          FIELD(is_inbound_at_synthesis_enabled),
          FIELD(is_nc_synthesis_enabled),
          FIELD(is_inbound_nc_synthesis_enabled),
          FIELD(is_se_synthesis_enabled),
          FIELD(is_inbound_se_synthesis_enabled),
          FIELD(voice),
          FIELD(last_active_tab),
          FIELD(is_speaker_voice_personalized),
          FIELD(app_guide_pending)};
}

static talvo_language_attributes ToC(const LanguageAttributes& from, Block& block) {
  [[maybe_unused]] const auto& [language_code, display_text, is_beta] = from;
  return {FIELD(language_code), FIELD(display_text), FIELD(is_beta)};
}

static talvo_lt_transcription_config ToC(const LtTranscriptionConfig& from, Block& block) {
  [[maybe_unused]] const auto& [display_source_language, display_target_language] = from;
  return {FIELD(display_source_language), FIELD(display_target_language)};
}

static talvo_lt_audio_crossfade_config ToC(const LtAudioCrossfadeConfig& from, Block& block) {
  [[maybe_unused]] const auto& [is_enabled, crossfade_in_ms, crossfade_out_ms, crossfade_activity_threshold,
                                crossfade_low_gain, crossfade_ducking_level] = from;
  return {FIELD(is_enabled),         FIELD(crossfade_in_ms),
          FIELD(crossfade_out_ms),   FIELD(crossfade_activity_threshold),
          FIELD(crossfade_low_gain), FIELD(crossfade_ducking_level)};
}

static talvo_lt_configuration ToC(const LtConfiguration& from, Block& block) {
  [[maybe_unused]] const auto& [lt_available_languages, lt_inbound_default_source_language,
                                lt_inbound_default_target_language, lt_inbound_transcription_config,
                                lt_default_source_language, lt_default_target_language,
                                lt_transcription_config, lt_audio_crossfade_config,
                                lt_display_translation_latency] = from;
  return {LIST(lt_available_languages),
          FIELD(lt_inbound_default_source_language),
          FIELD(lt_inbound_default_target_language),
          FIELD(lt_inbound_transcription_config),
          FIELD(lt_default_source_language),
          FIELD(lt_default_target_language),
          FIELD(lt_transcription_config),
          FIELD(lt_audio_crossfade_config),
          FIELD(lt_display_translation_latency)};
}

static talvo_qsi_configuration ToC(const QsiConfiguration& from, Block& block) {
  [[maybe_unused]] const auto& [qsi_action_items, qsi_discussion_points, qsi_fraud_alerts,
                                qsi_free_text_notes, stt_model_version, pii_model_version, eoc_model_version,
                                inbound_model_parameters, outbound_model_parameters] = from;
  return {FIELD(qsi_action_items),    FIELD(qsi_discussion_points),    FIELD(qsi_fraud_alerts),
          FIELD(qsi_free_text_notes), FIELD(stt_model_version),        FIELD(pii_model_version),
          FIELD(eoc_model_version),   FIELD(inbound_model_parameters), FIELD(outbound_model_parameters)};
}

static talvo_widget_configuration ToC(const WidgetConfiguration& from, Block& block) {
  [[maybe_unused]] const auto& [is_widget_enabled, is_widget_closeable] = from;
  return {FIELD(is_widget_enabled), FIELD(is_widget_closeable)};
}

static talvo_settings ToC(const Settings& from, Block& block) {
  [[maybe_unused]] const auto& [is_toggle_ability_enabled, is_incoming_nc_synthesis_ability_enabled,
                                is_incoming_se_synthesis_ability_enabled,
                                is_outgoing_at_synthesis_ability_enabled,
                                is_incoming_at_synthesis_ability_enabled, outbound_requested_synthesis_state,
                                inbound_requested_synthesis_state, enable_talvo_mic_by_default,
                                enable_talvo_speaker_by_default, is_volume_optimization_enabled,
                                is_echo_cancellation_enabled, is_volume_change_enabled, is_mic_mute_allowed,
                                is_speaker_mute_allowed, is_voice_personalization_enabled,
                                is_hear_your_voice_enabled, is_feedback_submission_enabled, time_zone,
                                widget_config, lt_configuration, auto_enable_talvo_on_launch,
                                is_speech_intelligence_enabled, qsi_configuration,
                                is_voice_selection_disabled] = from;
  return {FIELD(is_toggle_ability_enabled),
          FIELD(is_incoming_nc_synthesis_ability_enabled),
          FIELD(is_incoming_se_synthesis_ability_enabled),
          FIELD(is_outgoing_at_synthesis_ability_enabled),
          FIELD(is_incoming_at_synthesis_ability_enabled),
          FIELD(outbound_requested_synthesis_state),
          FIELD(inbound_requested_synthesis_state),
          FIELD(enable_talvo_mic_by_default),
          FIELD(enable_talvo_speaker_by_default),
          FIELD(is_volume_optimization_enabled),
          FIELD(is_echo_cancellation_enabled),
          FIELD(is_volume_change_enabled),
          FIELD(is_mic_mute_allowed),
          FIELD(is_speaker_mute_allowed),
          FIELD(is_voice_personalization_enabled),
          FIELD(is_hear_your_voice_enabled),
          FIELD(is_feedback_submission_enabled),
          FIELD(time_zone),
          FIELD(widget_config),
          FIELD(lt_configuration),
          FIELD(auto_enable_talvo_on_launch),
          FIELD(is_speech_intelligence_enabled),
          FIELD(qsi_configuration),
          FIELD(is_voice_selection_disabled)};
}

talvo_activation_event_data ToC(const ActivationEventData& from, Block& block) {
  [[maybe_unused]] const auto& [result, machine_name, preferred_mic_uid, preferred_spkr_uid,
                                is_talvo_device_found, user_info, group_info, features, settings, preferences,
                                workspace_key, login_id, agent_id, team_id, workspace_id] = from;
  return {FIELD(result),
          FIELD(machine_name),
          FIELD(preferred_mic_uid),
          FIELD(preferred_spkr_uid),
          FIELD(is_talvo_device_found),
          FIELD(user_info),
          FIELD(group_info),
          LIST(features),
          FIELD(settings),
          FIELD(preferences),
          FIELD(workspace_key),
          FIELD(login_id),
          FIELD(agent_id),
          FIELD(team_id),
          FIELD(workspace_id)};
}

talvo_heartbeat_event_data ToC(const HeartbeatEventData& from, Block& block) {
  [[maybe_unused]] const auto& [user_info, group_info, features, settings] = from;
  return {FIELD(user_info), FIELD(group_info), LIST(features), FIELD(settings)};
}

talvo_audio_device ToC(const AudioDevice& from, Block& block) {
  [[maybe_unused]] const auto& [id, name, type, is_default] = from;
  return {FIELD(id), FIELD(name), FIELD(type), FIELD(is_default)};
}

talvo_device_in_use_data ToC(const DeviceInUseData& from, Block& block) {
  [[maybe_unused]] const auto& [device, in_use] = from;
  return {FIELD(device), FIELD(in_use)};
}

talvo_call_track_event_data ToC(const CallTrackEventData& from, Block& block) {
  [[maybe_unused]] const auto& [call_id, start_time, end_time, process_names] = from;
  return {FIELD(call_id), FIELD(start_time), FIELD(end_time), LIST(process_names)};
}

talvo_voice_personalisation_result ToC(const VoicePersonalisationResult& from, Block& block) {
  [[maybe_unused]] const auto& [status, type] = from;
  return {FIELD(status), FIELD(type)};
}

talvo_model_ready_status ToC(const ModelReadyStatus& from, Block& block) {
  [[maybe_unused]] const auto& [model_type, is_outbound, is_remote, model_version, is_ready] = from;
  return {FIELD(model_type), FIELD(is_outbound), FIELD(is_remote), FIELD(model_version), FIELD(is_ready)};
}

talvo_model_load_event_data ToC(const ModelLoadEventData& from, Block& block) {
  [[maybe_unused]] const auto& [model_type, is_outbound, model_version, is_remote] = from;
  return {FIELD(model_type), FIELD(is_outbound), FIELD(model_version), FIELD(is_remote)};
}

talvo_pipeline_state_event_data ToC(const PipelineStateEventData& from, Block& block) {
  [[maybe_unused]] const auto& [state, device] = from;
  return {FIELD(state), FIELD(device)};
}

talvo_transcript_event_data ToC(const TranscriptEventData& from, Block& block) {
  [[maybe_unused]] const auto& [transcript, device] = from;
  return {FIELD(transcript), FIELD(device)};
}

static talvo_language_route_data ToC(const LanguageRouteData& from, Block& block) {
  [[maybe_unused]] const auto& [lang_in, lang_out, utterance_idx, is_final] = from;
  return {FIELD(lang_in), FIELD(lang_out), FIELD(utterance_idx), FIELD(is_final)};
}

talvo_language_route_event_data ToC(const LanguageRouteEventData& from, Block& block) {
  [[maybe_unused]] const auto& [route, device] = from;
  return {FIELD(route), FIELD(device)};
}

static talvo_speech_latency_data ToC(const SpeechLatencyData& from, Block& block) {
  [[maybe_unused]] const auto& [utterance_idx, ttfs_ms, tals_ms] = from;
  return {FIELD(utterance_idx), FIELD(ttfs_ms), FIELD(tals_ms)};
}

talvo_speech_latency_event_data ToC(const SpeechLatencyEventData& from, Block& block) {
  [[maybe_unused]] const auto& [latency, device] = from;
  return {FIELD(latency), FIELD(device)};
}

static talvo_direction_synthesis_state ToC(const DirectionSynthesisState& from, Block& block) {
  [[maybe_unused]] const auto& [enabled, engaged, state] = from;
  return {FIELD(enabled), FIELD(engaged), FIELD(state)};
}

talvo_synthesis_state_event_data ToC(const SynthesisStateEventData& from, Block& block) {
  [[maybe_unused]] const auto& [microphone, speaker] = from;
  return {FIELD(microphone), FIELD(speaker)};
}

static talvo_transcript_segment ToC(const TranscriptSegment& from, Block& block) {
  [[maybe_unused]] const auto& [start, end, probability, text, redacted_text] = from;
  return {FIELD(start), FIELD(end), FIELD(probability), FIELD(text), FIELD(redacted_text)};
}

static talvo_transcript_data ToC(const TranscriptData& from, Block& block) {
  [[maybe_unused]] const auto& [complete, partial, utterance_idx, language_code] = from;
  return {LIST(complete), LIST(partial), FIELD(utterance_idx), .language_code = block(from.language_code_)};
}

talvo_text_frame ToC(const TextFrame& from, Block& block) {
  [[maybe_unused]] const auto& [type, transcript_data] = from;
  return {.type = block(from.type_), .transcript_data = block(from.transcript_data_)};
}

// ---- Lists that are results

namespace {

using ModelVersion = std::pair<ModelType, std::string>;

template <typename CList, typename Item>
struct List {
  std::vector<Item> items;
};

template <typename CList, typename Item>
CList ToC(const List<CList, Item>& from, Block& block) {
  return {FIELD(items), .count = from.items.size()};
}

}  // namespace

static talvo_model_version ToC(const ModelVersion& from, Block& block) {
  return {.model_type = block(from.first), .version = block(from.second)};
}

UniqueRecord<talvo_audio_device_list> MakeRecord(const std::vector<AudioDevice>& devices) {
  return MakeRecord(List<talvo_audio_device_list, AudioDevice>{devices});
}

UniqueRecord<talvo_model_version_list> MakeRecord(const std::map<ModelType, std::string>& versions) {
  return MakeRecord(List<talvo_model_version_list, ModelVersion>{{versions.begin(), versions.end()}});
}

}  // namespace talvo::c_api

#pragma GCC diagnostic pop
#undef FIELD
#undef LIST
