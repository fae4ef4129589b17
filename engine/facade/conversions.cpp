// One function for each record, field by field.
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
  return {user.id, user.first_name, user.last_name, user.onboarding_pending};
}

GroupInfo ToGroup(const xlink::GroupInfo& group) {
  return {group.id, group.name};
}

LtTranscriptionConfig ToTranscription(const xlink::LtTranscriptionConfig& config) {
  return {config.display_source_language, config.display_target_language};
}

LtAudioCrossfadeConfig ToCrossfade(const xlink::LtAudioCrossfadeConfig& config) {
  return {.is_enabled = config.is_enabled,
          .crossfade_in_ms = Clamp(config.crossfade_in_ms),
          .crossfade_out_ms = Clamp(config.crossfade_out_ms),
          .crossfade_activity_threshold = static_cast<float>(config.crossfade_activity_threshold),
          .crossfade_low_gain = static_cast<float>(config.crossfade_low_gain),
          .crossfade_ducking_level = static_cast<float>(config.crossfade_ducking_level)};
}

LtConfiguration ToTranslation(const xlink::LtConfiguration& config) {
  LtConfiguration result;
  for (const xlink::LanguageAttributes& language : config.lt_available_languages)
    result.lt_available_languages.push_back({language.code, language.name, language.is_beta});
  result.lt_inbound_default_source_language = config.lt_inbound_default_source_language;
  result.lt_inbound_default_target_language = config.lt_inbound_default_target_language;
  result.lt_inbound_transcription_config = ToTranscription(config.lt_inbound_transcription_config);
  result.lt_default_source_language = config.lt_default_source_language;
  result.lt_default_target_language = config.lt_default_target_language;
  result.lt_transcription_config = ToTranscription(config.lt_transcription_config);
  if (config.has_lt_audio_crossfade_config)
    result.lt_audio_crossfade_config = ToCrossfade(config.lt_audio_crossfade_config);
  result.lt_display_translation_latency = config.lt_display_translation_latency;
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

Settings ToSettings(const xlink::Settings& settings) {
  Settings result;
  result.is_toggle_ability_enabled = settings.is_toggle_ability_enabled;
  result.is_incoming_nc_synthesis_ability_enabled = settings.is_incoming_nc_synthesis_ability_enabled;
  result.is_incoming_se_synthesis_ability_enabled = settings.is_incoming_se_synthesis_ability_enabled;
  result.is_outgoing_at_synthesis_ability_enabled = settings.is_outgoing_at_synthesis_ability_enabled;
  result.is_incoming_at_synthesis_ability_enabled = settings.is_incoming_at_synthesis_ability_enabled;
  result.outbound_requested_synthesis_state =
      If(settings.has_outbound_requested_synthesis_state, settings.outbound_requested_synthesis_state);
  result.inbound_requested_synthesis_state =
      If(settings.has_inbound_requested_synthesis_state, settings.inbound_requested_synthesis_state);
  result.enable_talvo_mic_by_default = settings.enable_talvo_mic_by_default;
  result.enable_talvo_speaker_by_default = settings.enable_talvo_speaker_by_default;
  result.is_volume_optimization_enabled = settings.is_volume_optimization_enabled;
  result.is_echo_cancellation_enabled = settings.is_echo_cancellation_enabled;
  result.is_volume_change_enabled =
      settings.microphone_volume_configuration.is_microphone_volume_adjustment_enabled ||
      settings.speaker_volume_configuration.is_speaker_volume_adjustment_enabled;
  result.is_mic_mute_allowed = settings.is_mic_mute_allowed;
  result.is_speaker_mute_allowed = settings.is_speaker_mute_allowed;
  result.is_voice_personalization_enabled = settings.is_voice_personalization_enabled;
  result.is_hear_your_voice_enabled = settings.is_hear_your_voice_enabled;
  result.is_feedback_submission_enabled = settings.is_feedback_submission_enabled;
  result.time_zone = settings.time_zone;
  result.widget_config = {settings.widget_config.is_widget_enabled,
                          settings.widget_config.is_widget_closeable};
  if (settings.has_lt_configuration) result.lt_configuration = ToTranslation(settings.lt_configuration);
  result.auto_enable_talvo_on_launch = settings.auto_enable_talvo_on_launch;
  result.is_speech_intelligence_enabled = settings.is_speech_intelligence_enabled;
  if (settings.has_qsi_configuration)
    result.qsi_configuration = ToSpeechIntelligence(settings.qsi_configuration);
  result.is_voice_selection_disabled = settings.is_voice_selection_disabled;
  return result;
}

std::optional<RemoteInferencingConfigInternal> ToRemoteProduct(const std::string& endpoint) {
  if (endpoint.empty()) return std::nullopt;
  return RemoteInferencingConfigInternal{endpoint};
}

SettingsInternal ToSettingsInternal(const xlink::Settings& settings) {
  SettingsInternal result{ToSettings(settings)};
  result.se_outbound_parameters = settings.se_outbound_parameters;
  result.se_inbound_parameters = settings.se_inbound_parameters;
  result.at_outbound_parameters = settings.at_outbound_parameters;
  result.at_inbound_parameters = settings.at_inbound_parameters;
  result.app_config_cdn_url = settings.app_config_cdn_url;
  result.settings_last_updated_at = settings.settings_last_updated_at;
  result.is_stream_control_enabled = settings.is_stream_control_enabled;
  const xlink::MicrophoneVolumeConfiguration& microphone = settings.microphone_volume_configuration;
  result.is_microphone_volume_adjustment_enabled = microphone.is_microphone_volume_adjustment_enabled;
  result.is_sync_with_selected_microphone = microphone.is_sync_with_selected_microphone;
  const xlink::SpeakerVolumeConfiguration& speaker = settings.speaker_volume_configuration;
  result.is_speaker_volume_adjustment_enabled = speaker.is_speaker_volume_adjustment_enabled;
  result.is_sync_with_selected_speaker = speaker.is_sync_with_selected_speaker;
  result.remote_inferencing = {.at = ToRemoteProduct(settings.at_remote_inferencing_sip_endpoint),
                               .nc = ToRemoteProduct(settings.nc_remote_inferencing_sip_endpoint),
                               .se = ToRemoteProduct(settings.se_remote_inferencing_sip_endpoint)};
  return result;
}

Preferences ToPreferences(const xlink::Preferences& preferences) {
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

SpeakerEnrollmentConfig ToEnrollment(const xlink::SpeakerEnrollmentConfig& config) {
  return {config.enabled_at, config.speaker_embedding, config.speaker_embedding_model_version};
}

// What logins and heartbeats tell in the same words.
template <typename Event, typename CloudEvent>
void TakeGroup(const CloudEvent& from, Event& to) {
  to.user_info = ToUser(from.user);
  to.group_info = ToGroup(from.group);
  to.features = ToModelTypes(from.supported_model_types);
  to.settings_internal = ToSettingsInternal(from.settings);
  to.settings = to.settings_internal;
  if (from.settings.has_lt_configuration)
    to.lt_configuration_internal = ToTranslationSession(from.settings.lt_configuration);
  if (!from.has_sdk_features) return;
  to.sdk_features.emplace();
  for (const xlink::SdkFeature& feature : from.sdk_features.sdk_features)
    to.sdk_features->sdk_features.push_back(
        {feature.feature_key, feature.ml_model_key, feature.language_code});
}

// ---- Ways to log in

AuthConfig ToAuthConfig(const xlink::AuthConfig& config) {
  return {static_cast<AuthenticationMechanism>(config.mode), config.idp_id};
}

// ---- Call insights

CallMetrics ToMetrics(const xlink::CallMetrics& metrics) {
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
  if (feedback.rating.empty()) return std::nullopt;
  return InsightsFeedback{feedback.rating, UnlessEmpty(feedback.reason)};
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
  result.preferences_internal.speaker_enrollment = ToEnrollment(activation.preferences.speaker_enrollment);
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
  const xlink::DownloadPreferences& download = update.download_preferences;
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
  for (const xlink::CallInfo& call : calls.calls)
    result.calls.push_back({call.call_id, call.start_time, call.end_time});
  return result;
}

InsightsData from_cloud(const xlink::InsightsData& insights) {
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
  for (const xlink::InsightsAlert& alert : insights.alerts)
    result.alerts->push_back({alert.alert_type, alert.content, alert.severity});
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
  return {.mechanism = static_cast<std::uint8_t>(config.mechanism),
          .code = config.code,
          .code_verifier = config.code_verifier,
          .audience = config.audience,
          .redirect_uri = config.redirect_uri};
}

xlink::OnboardingForm to_cloud(const OnboardingForm& form) {
  return {.first_name = form.first_name,
          .last_name = form.last_name,
          .organization_name = form.organization_name,
          .designation = form.designation,
          .headcount_range = form.headcount_range,
          .industry = form.industry,
          .interested_features = form.interested_features};
}

xlink::UserPreferences to_cloud(const PreferenceUpdate& update) {
  xlink::UserPreferences result;
  result.value_type = static_cast<std::uint8_t>(update.value.index());
  result.preference_key = update.key;
  if (const auto* value = std::get_if<bool>(&update.value)) result.bool_value = *value;
  if (const auto* value = std::get_if<int>(&update.value)) result.int_value = *value;
  if (const auto* value = std::get_if<std::string>(&update.value)) result.string_value = *value;
  if (const auto* value = std::get_if<SpeakerEnrollmentConfig>(&update.value)) {
    result.speaker_enrollment_config = {value->enabled_at, value->speaker_embedding,
                                        value->speaker_embedding_model_version};
  }
  result.reason = update.reason;
  result.updated_by = update.updated_by;
  return result;
}

xlink::UpdateCallInsightsData to_cloud(const UpdateCallInsightsData& changes) {
  xlink::UpdateCallInsightsData result{changes.additional_comments};
  for (const UpdateInsightFeedbackItem& item : changes.feedbacks)
    result.feedback_items.push_back({item.feedback_type, item.rating, item.dislike_reason.value_or("")});
  return result;
}

}  // namespace talvo::cloud_interop
