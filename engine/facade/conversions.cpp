// One function for each record. It first takes the record apart, which only counts its fields: one that is new
// there doesn't compile until somebody has decided what becomes of it. Values are read from the record by name.
#include "facade/conversions.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <string>
#include <variant>
#include <vector>

namespace talvo::cloud_interop {
namespace {

// ---- Values

ModelType ToModelType(xlink::ModelType type) {
  return type > xlink::ModelType::Unknown ? ModelType::Unknown : static_cast<ModelType>(type);
}

std::vector<ModelType> ToModelTypes(const std::vector<xlink::ModelType>& types) {
  std::vector<ModelType> result;
  for (const xlink::ModelType type : types) result.push_back(ToModelType(type));
  return result;
}

std::int32_t Clamp(std::int64_t number) {
  using Limits = std::numeric_limits<std::int32_t>;
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(number, Limits::min(), Limits::max()));
}

std::optional<std::string> UnlessEmpty(const std::string& text) {
  return text.empty() ? std::nullopt : std::optional(text);
}

std::optional<bool> If(bool present, bool value) {
  return present ? std::optional(value) : std::nullopt;
}

// ---- Settings

UserInfo ToUser(const xlink::UserInfo& user) {
  [[maybe_unused]] const auto& [id, first_name, last_name, onboarding_pending] = user;
  return {.id = user.id,
          .first_name = user.first_name,
          .last_name = user.last_name,
          .onboarding_pending = user.onboarding_pending};
}

GroupInfo ToGroup(const xlink::GroupInfo& group) {
  [[maybe_unused]] const auto& [id, name] = group;
  return {.id = group.id, .name = group.name};
}

LanguageAttributes ToLanguage(const xlink::LanguageAttributes& language) {
  [[maybe_unused]] const auto& [code, name, is_beta] = language;
  return {.language_code = language.code, .display_text = language.name, .is_beta = language.is_beta};
}

LtTranscriptionConfig ToTranscription(const xlink::LtTranscriptionConfig& config) {
  [[maybe_unused]] const auto& [display_source_language, display_target_language] = config;
  return {.display_source_language = config.display_source_language,
          .display_target_language = config.display_target_language};
}

LtAudioCrossfadeConfig ToCrossfade(const xlink::LtAudioCrossfadeConfig& config) {
  [[maybe_unused]] const auto& [is_enabled, in_ms, out_ms, activity_threshold, low_gain, ducking_level] =
      config;
  return {.is_enabled = config.is_enabled,
          .crossfade_in_ms = Clamp(config.crossfade_in_ms),
          .crossfade_out_ms = Clamp(config.crossfade_out_ms),
          .crossfade_activity_threshold = static_cast<float>(config.crossfade_activity_threshold),
          .crossfade_low_gain = static_cast<float>(config.crossfade_low_gain),
          .crossfade_ducking_level = static_cast<float>(config.crossfade_ducking_level)};
}

// What isn't used here is for ToTranslationSession().
LtConfiguration ToTranslation(const xlink::LtConfiguration& config) {
  const xlink::CommonLtConfiguration& common = config;
  [[maybe_unused]] const auto& [languages, glossary, inbound_source, inbound_target, inbound_transcription,
                                source, target, transcription, is_data_sharing_enabled, sip_endpoint,
                                display_latency, hide_output_text_boundary, disable_agent_tts] = common;
  LtConfiguration result;
  for (const xlink::LanguageAttributes& language : common.lt_available_languages)
    result.lt_available_languages.push_back(ToLanguage(language));
  result.lt_inbound_default_source_language = common.lt_inbound_default_source_language;
  result.lt_inbound_default_target_language = common.lt_inbound_default_target_language;
  result.lt_inbound_transcription_config = ToTranscription(common.lt_inbound_transcription_config);
  result.lt_default_source_language = common.lt_default_source_language;
  result.lt_default_target_language = common.lt_default_target_language;
  result.lt_transcription_config = ToTranscription(common.lt_transcription_config);
  if (config.has_lt_audio_crossfade_config)
    result.lt_audio_crossfade_config = ToCrossfade(config.lt_audio_crossfade_config);
  result.lt_display_translation_latency = common.lt_display_translation_latency;
  return result;
}

LtConfigurationInternal ToTranslationSession(const xlink::LtConfiguration& config) {
  return {.glossary_list = config.lt_ignored_words_glossary,
          .is_lt_data_sharing_enabled = config.is_lt_data_sharing_enabled,
          .sip_endpoint = config.sip_endpoint,
          .display_translation_latency = config.lt_display_translation_latency,
          .hide_output_text_boundary = config.hide_output_text_boundary,
          .disable_tts = config.disable_agent_tts};
}

QsiConfiguration ToSpeechIntelligence(const xlink::QsiConfiguration& config) {
  [[maybe_unused]] const auto& [action_items, discussion_points, fraud_alerts, free_text_notes, stt_version,
                                pii_version, eoc_version, inbound_parameters, outbound_parameters] = config;
  return {.qsi_action_items = config.qsi_action_items,
          .qsi_discussion_points = config.qsi_discussion_points,
          .qsi_fraud_alerts = config.qsi_fraud_alerts,
          .qsi_free_text_notes = config.qsi_free_text_notes,
          .stt_model_version = UnlessEmpty(config.stt_model_version),
          .pii_model_version = UnlessEmpty(config.pii_model_version),
          .eoc_model_version = UnlessEmpty(config.eoc_model_version),
          .inbound_model_parameters = UnlessEmpty(config.inbound_model_parameters),
          .outbound_model_parameters = UnlessEmpty(config.outbound_model_parameters)};
}

std::optional<RemoteInferencingConfigInternal> ToRemoteProduct(const std::string& endpoint) {
  if (endpoint.empty()) return std::nullopt;
  return RemoteInferencingConfigInternal{endpoint};
}

WidgetConfiguration ToWidget(const xlink::WidgetConfiguration& config) {
  [[maybe_unused]] const auto& [is_widget_enabled, is_widget_closeable] = config;
  return {.is_widget_enabled = config.is_widget_enabled, .is_widget_closeable = config.is_widget_closeable};
}

void TakeVolumes(const xlink::MicrophoneVolumeConfiguration& microphone,
                 const xlink::SpeakerVolumeConfiguration& speaker, SettingsInternal& to) {
  [[maybe_unused]] const auto& [adjusts_microphone, follows_microphone] = microphone;
  [[maybe_unused]] const auto& [adjusts_speaker, follows_speaker] = speaker;
  to.is_microphone_volume_adjustment_enabled = microphone.is_microphone_volume_adjustment_enabled;
  to.is_sync_with_selected_microphone = microphone.is_sync_with_selected_microphone;
  to.is_speaker_volume_adjustment_enabled = speaker.is_speaker_volume_adjustment_enabled;
  to.is_sync_with_selected_speaker = speaker.is_sync_with_selected_speaker;
  to.is_volume_change_enabled =
      to.is_microphone_volume_adjustment_enabled || to.is_speaker_volume_adjustment_enabled;
}

// The engine has no use for the hours of downloads, nor for the ..._config_set flags.
void TakeCommonSettings(const xlink::CommonSettings& from, SettingsInternal& to) {
  [[maybe_unused]] const auto& [is_toggle_ability_enabled, is_stream_control_enabled,
                                is_incoming_nc_synthesis_ability_enabled,
                                is_incoming_se_synthesis_ability_enabled, se_outbound_parameters,
                                se_inbound_parameters, is_outgoing_at_synthesis_ability_enabled,
                                is_incoming_at_synthesis_ability_enabled, at_outbound_parameters,
                                at_inbound_parameters, enable_talvo_mic_by_default,
                                enable_talvo_speaker_by_default, is_volume_optimization_enabled,
                                is_echo_cancellation_enabled, is_mic_mute_allowed, is_speaker_mute_allowed,
                                is_voice_personalization_enabled, is_hear_your_voice_enabled,
                                is_feedback_submission_enabled, time_zone, widget_config,
                                download_preferences, auto_enable_talvo_on_launch,
                                is_speech_intelligence_enabled, is_voice_selection_disabled,
                                app_config_cdn_url, settings_last_updated_at, microphone_volume_configuration,
                                speaker_volume_configuration, at_remote_inferencing_sip_endpoint,
                                nc_remote_inferencing_sip_endpoint, at_remote_inferencing_config_set,
                                nc_remote_inferencing_config_set, se_remote_inferencing_sip_endpoint,
                                se_remote_inferencing_config_set] = from;
  to.is_toggle_ability_enabled = from.is_toggle_ability_enabled;
  to.is_stream_control_enabled = from.is_stream_control_enabled;
  to.is_incoming_nc_synthesis_ability_enabled = from.is_incoming_nc_synthesis_ability_enabled;
  to.is_incoming_se_synthesis_ability_enabled = from.is_incoming_se_synthesis_ability_enabled;
  to.se_outbound_parameters = from.se_outbound_parameters;
  to.se_inbound_parameters = from.se_inbound_parameters;
  to.is_outgoing_at_synthesis_ability_enabled = from.is_outgoing_at_synthesis_ability_enabled;
  to.is_incoming_at_synthesis_ability_enabled = from.is_incoming_at_synthesis_ability_enabled;
  to.at_outbound_parameters = from.at_outbound_parameters;
  to.at_inbound_parameters = from.at_inbound_parameters;
  to.enable_talvo_mic_by_default = from.enable_talvo_mic_by_default;
  to.enable_talvo_speaker_by_default = from.enable_talvo_speaker_by_default;
  to.is_volume_optimization_enabled = from.is_volume_optimization_enabled;
  to.is_echo_cancellation_enabled = from.is_echo_cancellation_enabled;
  to.is_mic_mute_allowed = from.is_mic_mute_allowed;
  to.is_speaker_mute_allowed = from.is_speaker_mute_allowed;
  to.is_voice_personalization_enabled = from.is_voice_personalization_enabled;
  to.is_hear_your_voice_enabled = from.is_hear_your_voice_enabled;
  to.is_feedback_submission_enabled = from.is_feedback_submission_enabled;
  to.time_zone = from.time_zone;
  to.widget_config = ToWidget(from.widget_config);
  to.auto_enable_talvo_on_launch = from.auto_enable_talvo_on_launch;
  to.is_speech_intelligence_enabled = from.is_speech_intelligence_enabled;
  to.is_voice_selection_disabled = from.is_voice_selection_disabled;
  to.app_config_cdn_url = from.app_config_cdn_url;
  to.settings_last_updated_at = from.settings_last_updated_at;
  TakeVolumes(from.microphone_volume_configuration, from.speaker_volume_configuration, to);
  to.remote_inferencing = {.at = ToRemoteProduct(from.at_remote_inferencing_sip_endpoint),
                           .nc = ToRemoteProduct(from.nc_remote_inferencing_sip_endpoint),
                           .se = ToRemoteProduct(from.se_remote_inferencing_sip_endpoint)};
}

void TakeOptionalSettings(const xlink::OptionalSettings& from, Settings& to) {
  [[maybe_unused]] const auto& [outbound_state, has_outbound_state, inbound_state, has_inbound_state,
                                translation, has_translation, speech_intelligence, has_speech_intelligence] =
      from;
  to.outbound_requested_synthesis_state =
      If(from.has_outbound_requested_synthesis_state, from.outbound_requested_synthesis_state);
  to.inbound_requested_synthesis_state =
      If(from.has_inbound_requested_synthesis_state, from.inbound_requested_synthesis_state);
  if (from.has_lt_configuration) to.lt_configuration = ToTranslation(from.lt_configuration);
  if (from.has_qsi_configuration) to.qsi_configuration = ToSpeechIntelligence(from.qsi_configuration);
}

SettingsInternal ToSettings(const xlink::Settings& settings) {
  SettingsInternal result;
  TakeCommonSettings(settings, result);
  TakeOptionalSettings(settings, result);
  return result;
}

Preferences ToPreferences(const xlink::CommonPreferences& preferences) {
  [[maybe_unused]] const auto& [at, inbound_at, nc, inbound_nc, se, inbound_se, voice, last_active_tab,
                                is_speaker_voice_personalized, app_guide_pending] = preferences;
  return {.is_at_synthesis_enabled = preferences.is_at_synthesis_enabled,
          .is_inbound_at_synthesis_enabled = preferences.is_inbound_at_synthesis_enabled,
          .is_nc_synthesis_enabled = preferences.is_nc_synthesis_enabled,
          .is_inbound_nc_synthesis_enabled = preferences.is_inbound_nc_synthesis_enabled,
          .is_se_synthesis_enabled = preferences.is_se_synthesis_enabled,
          .is_inbound_se_synthesis_enabled = preferences.is_inbound_se_synthesis_enabled,
          .voice = static_cast<VoiceType>(preferences.voice),
          .last_active_tab = ToModelType(preferences.last_active_tab),
          .is_speaker_voice_personalized = preferences.is_speaker_voice_personalized,
          .app_guide_pending = preferences.app_guide_pending};
}

// Both halves give the fields of an enrolment the same names.
template <typename Enrollment, typename From>
Enrollment ToEnrollment(const From& config) {
  [[maybe_unused]] const auto& [enabled_at, speaker_embedding, model_version] = config;
  return {.enabled_at = config.enabled_at,
          .speaker_embedding = config.speaker_embedding,
          .speaker_embedding_model_version = config.speaker_embedding_model_version};
}

SdkFeature ToFeature(const xlink::SdkFeature& feature) {
  [[maybe_unused]] const auto& [feature_key, ml_model_key, language_code] = feature;
  return {.feature_key = feature.feature_key,
          .ml_model_key = feature.ml_model_key,
          .parent_feature_key = feature.language_code};
}

// What logins and heartbeats tell in the same words.
template <typename Event, typename CloudEvent>
void TakeGroup(const CloudEvent& from, Event& to) {
  to.user_info = ToUser(from.user);
  to.group_info = ToGroup(from.group);
  to.features = ToModelTypes(from.supported_model_types);
  to.settings_internal = ToSettings(from.settings);
  to.settings = to.settings_internal;
  if (from.settings.has_lt_configuration)
    to.lt_configuration_internal = ToTranslationSession(from.settings.lt_configuration);
  if (!from.has_sdk_features) return;
  to.sdk_features.emplace();
  for (const xlink::SdkFeature& feature : from.sdk_features.sdk_features)
    to.sdk_features->sdk_features.push_back(ToFeature(feature));
}

// ---- Ways to log in

AuthConfig ToAuthConfig(const xlink::AuthConfig& config) {
  [[maybe_unused]] const auto& [mode, idp_id] = config;
  return {.mechanism = static_cast<AuthenticationMechanism>(config.mode), .idp_id = config.idp_id};
}

// ---- Call insights

CallMetrics ToMetrics(const xlink::CallMetrics& metrics) {
  [[maybe_unused]] const auto& [call, agent_talk, customer_talk, at, nc, inbound_nc, se, inbound_se, lt,
                                inbound_lt] = metrics;
  return {.call_duration = metrics.call_duration,
          .agent_talk_duration = metrics.agent_talk_duration,
          .customer_talk_duration = metrics.customer_talk_duration,
          .at_engaged_duration = metrics.at_engaged_duration,
          .nc_engaged_duration = metrics.nc_engaged_duration,
          .inbound_nc_engaged_duration = metrics.inbound_nc_engaged_duration,
          .se_engaged_duration = metrics.se_engaged_duration,
          .inbound_se_engaged_duration = metrics.inbound_se_engaged_duration,
          .lt_engaged_duration = metrics.lt_engaged_duration,
          .inbound_lt_engaged_duration = metrics.inbound_lt_engaged_duration};
}

std::optional<InsightsFeedback> ToFeedback(const xlink::InsightsFeedback& feedback) {
  [[maybe_unused]] const auto& [rating, reason] = feedback;
  if (feedback.rating.empty()) return std::nullopt;
  return InsightsFeedback{.rating = feedback.rating, .reason = UnlessEmpty(feedback.reason)};
}

xlink::UpdateInsightFeedbackItem ToFeedbackItem(const UpdateInsightFeedbackItem& item) {
  [[maybe_unused]] const auto& [feedback_type, rating, dislike_reason] = item;
  return {.feedback_type = item.feedback_type,
          .rating = item.rating,
          .dislike_reason = item.dislike_reason.value_or("")};
}

InsightsAlert ToAlert(const xlink::InsightsAlert& alert) {
  [[maybe_unused]] const auto& [alert_type, content, severity] = alert;
  return {.alert_type = alert.alert_type, .content = alert.content, .severity = alert.severity};
}

CallInfo ToCall(const xlink::CallInfo& call) {
  [[maybe_unused]] const auto& [call_id, start_time, end_time] = call;
  return {.call_id = call.call_id, .start_time = call.start_time, .end_time = call.end_time};
}

}  // namespace

// ---- From the cloud half

SdkResult from_cloud(const xlink::SdkResult& result) {
  return {result.success, static_cast<SdkErrorType>(result.error_type), result.message};
}

ActivationEventDataInternal from_cloud(const xlink::ActivationEventData& activation) {
  ActivationEventDataInternal result;
  result.result = from_cloud(static_cast<const xlink::SdkResult&>(activation));
  result.machine_name = activation.machine_name;
  result.preferred_mic_uid = activation.headset;
  result.preferred_spkr_uid = activation.speaker;
  result.is_talvo_device_found = activation.device_ready;
  TakeGroup(activation, result);
  result.preferences = ToPreferences(activation.preferences);
  result.preferences_internal.speaker_enrollment =
      ToEnrollment<SpeakerEnrollmentConfig>(activation.preferences.speaker_enrollment);
  result.workspace_key = activation.workspace_key;
  result.login_id = activation.login_id;
  result.agent_id = activation.agent_id;
  result.team_id = activation.team_id;
  result.workspace_id = activation.workspace_id;
  return result;
}

HeartbeatEventDataInternal from_cloud(const xlink::HeartbeatEventData& heartbeat) {
  HeartbeatEventDataInternal result;
  TakeGroup(heartbeat, result);
  return result;
}

InstallerIdVerifyData from_cloud(const xlink::InstallerIdVerifyEventData& verified) {
  InstallerIdVerifyData result;
  result.result = from_cloud(static_cast<const xlink::SdkResult&>(verified));
  result.installer_id = verified.installer_id;
  result.idp_connection_string = verified.group_id;
  for (const xlink::AuthConfig& mode : verified.app_config.default_authentication_modes)
    result.app_config.default_authentication_modes.push_back(ToAuthConfig(mode));
  result.app_config.endpoint_authentication_mode =
      ToAuthConfig(verified.app_config.endpoint_authentication_mode);
  result.user_profile_type = static_cast<UserProfileType>(verified.status);
  return result;
}

AutoUpdateEventData from_cloud(const xlink::AutoUpdateEventData& update) {
  [[maybe_unused]] const auto& [version, download_preferences, force_update_days, download_url,
                                sha_256_hash] = update;
  const xlink::DownloadPreferences& download = update.download_preferences;
  [[maybe_unused]] const auto& [start_time, end_time, network_throttle_speed_in_kbps] = download;
  return {.is_update_available = !update.version.empty(),
          .version = update.version,
          .download_url = update.download_url,
          .sha_256_hash = update.sha_256_hash,
          .force_update_days = update.force_update_days,
          .network_throttle_speed_in_kbps = download.network_throttle_speed_in_kbps,
          .start_time = download.start_time,
          .end_time = download.end_time};
}

SelectedModelInfo from_cloud(const xlink::ModelInfo& model) {
  [[maybe_unused]] const auto& [model_type, is_download_required, model_version, is_outbound, source_accent,
                                target_accent, model_retentions_limit, destination_path, ml_model_key,
                                is_dynamic] = model;
  return {.model_type = ToModelType(model.model_type),
          .is_download_required = model.is_download_required,
          .model_version = model.model_version,
          .is_outbound = model.is_outbound,
          .source_accent = model.source_accent,
          .target_accent = model.target_accent,
          .model_retentions_limit = Clamp(model.model_retentions_limit),
          .destination_path = model.destination_path,
          .ml_model_key = model.ml_model_key,
          .is_dynamic = model.is_dynamic};
}

std::vector<SelectedModelInfo> from_cloud(const xlink::SelectedModelsEventData& selected) {
  std::vector<SelectedModelInfo> result;
  for (const xlink::ModelInfo& model : selected.models) result.push_back(from_cloud(model));
  return result;
}

CallListEventData from_cloud(const xlink::CallListEventData& calls) {
  CallListEventData result{from_cloud(calls.result)};
  for (const xlink::CallInfo& call : calls.calls) result.calls.push_back(ToCall(call));
  return result;
}

InsightsData from_cloud(const xlink::InsightsData& insights) {
  [[maybe_unused]] const auto& [call_id, start_time, end_time, analysis_status, metrics, summary,
                                action_items, discussion_points, alerts, additional_comments] = insights;
  InsightsData result;
  result.call_id = insights.call_id;
  result.start_time = UnlessEmpty(insights.start_time);
  result.end_time = UnlessEmpty(insights.end_time);
  result.analysis_status = insights.analysis_status;
  result.metrics = ToMetrics(insights.metrics);
  result.summary = {insights.summary.content, ToFeedback(insights.summary.feedback)};
  result.action_items = {insights.action_items.content, ToFeedback(insights.action_items.feedback)};
  result.discussion_points = {insights.discussion_points.discussion_points,
                              ToFeedback(insights.discussion_points.feedback)};
  result.alerts.emplace();
  for (const xlink::InsightsAlert& alert : insights.alerts) result.alerts->push_back(ToAlert(alert));
  result.additional_comments = insights.additional_comments;
  return result;
}

CallInsightsEventData from_cloud(const xlink::CallInsightsEventData& insights) {
  CallInsightsEventData result{from_cloud(insights.result), insights.call_id};
  if (result.result.success) result.insights = from_cloud(insights.data);
  return result;
}

// ---- To the cloud half

xlink::OAuth2Config to_cloud(const OAuth2Config& config) {
  [[maybe_unused]] const auto& [mechanism, code, code_verifier, audience, redirect_uri] = config;
  return {.mechanism = static_cast<std::uint8_t>(config.mechanism),
          .code = config.code,
          .code_verifier = config.code_verifier,
          .audience = config.audience,
          .redirect_uri = config.redirect_uri};
}

xlink::OnboardingForm to_cloud(const OnboardingForm& form) {
  [[maybe_unused]] const auto& [first_name, last_name, organization_name, designation, headcount_range,
                                industry, interested_features] = form;
  return {.first_name = form.first_name,
          .last_name = form.last_name,
          .organization_name = form.organization_name,
          .designation = form.designation,
          .headcount_range = form.headcount_range,
          .industry = form.industry,
          .interested_features = form.interested_features};
}

xlink::UserPreferences to_cloud(const PreferenceUpdate& update) {
  [[maybe_unused]] const auto& [key, value, reason, updated_by] = update;
  xlink::UserPreferences result;
  result.value_type = static_cast<std::uint8_t>(update.value.index());
  result.preference_key = update.key;
  if (const auto* flag = std::get_if<bool>(&update.value)) result.bool_value = *flag;
  if (const auto* number = std::get_if<int>(&update.value)) result.int_value = *number;
  if (const auto* text = std::get_if<std::string>(&update.value)) result.string_value = *text;
  if (const auto* enrolment = std::get_if<SpeakerEnrollmentConfig>(&update.value))
    result.speaker_enrollment_config = ToEnrollment<xlink::SpeakerEnrollmentConfig>(*enrolment);
  result.reason = update.reason;
  result.updated_by = update.updated_by;
  return result;
}

xlink::UpdateCallInsightsData to_cloud(const UpdateCallInsightsData& changes) {
  [[maybe_unused]] const auto& [additional_comments, feedbacks] = changes;
  xlink::UpdateCallInsightsData result{.additional_comments = changes.additional_comments};
  for (const UpdateInsightFeedbackItem& item : changes.feedbacks)
    result.feedback_items.push_back(ToFeedbackItem(item));
  return result;
}

}  // namespace talvo::cloud_interop
