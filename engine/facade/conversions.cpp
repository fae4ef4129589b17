// One function for each record. It takes the record apart, so that a field that is new there doesn't compile
// until somebody has decided what becomes of it. Names stand in the order of the record's fields.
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
  const auto& [id, first_name, last_name, onboarding_pending] = user;
  return {id, first_name, last_name, onboarding_pending};
}

GroupInfo ToGroup(const xlink::GroupInfo& group) {
  const auto& [id, name] = group;
  return {id, name};
}

LanguageAttributes ToLanguage(const xlink::LanguageAttributes& language) {
  const auto& [code, name, is_beta] = language;
  return {code, name, is_beta};
}

LtTranscriptionConfig ToTranscription(const xlink::LtTranscriptionConfig& config) {
  const auto& [display_source_language, display_target_language] = config;
  return {display_source_language, display_target_language};
}

LtAudioCrossfadeConfig ToCrossfade(const xlink::LtAudioCrossfadeConfig& config) {
  const auto& [is_enabled, in_ms, out_ms, activity_threshold, low_gain, ducking_level] = config;
  return {.is_enabled = is_enabled,
          .crossfade_in_ms = Clamp(in_ms),
          .crossfade_out_ms = Clamp(out_ms),
          .crossfade_activity_threshold = static_cast<float>(activity_threshold),
          .crossfade_low_gain = static_cast<float>(low_gain),
          .crossfade_ducking_level = static_cast<float>(ducking_level)};
}

// What isn't used here is for ToTranslationSession().
LtConfiguration ToTranslation(const xlink::LtConfiguration& config) {
  const xlink::CommonLtConfiguration& common = config;
  const auto& [languages, glossary, inbound_source, inbound_target, inbound_transcription, source, target,
               transcription, is_data_sharing_enabled, sip_endpoint, display_latency,
               hide_output_text_boundary, disable_agent_tts] = common;
  LtConfiguration result;
  for (const xlink::LanguageAttributes& language : languages)
    result.lt_available_languages.push_back(ToLanguage(language));
  result.lt_inbound_default_source_language = inbound_source;
  result.lt_inbound_default_target_language = inbound_target;
  result.lt_inbound_transcription_config = ToTranscription(inbound_transcription);
  result.lt_default_source_language = source;
  result.lt_default_target_language = target;
  result.lt_transcription_config = ToTranscription(transcription);
  if (config.has_lt_audio_crossfade_config)
    result.lt_audio_crossfade_config = ToCrossfade(config.lt_audio_crossfade_config);
  result.lt_display_translation_latency = display_latency;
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
  const auto& [action_items, discussion_points, fraud_alerts, free_text_notes, stt_version, pii_version,
               eoc_version, inbound_parameters, outbound_parameters] = config;
  return {.qsi_action_items = action_items,
          .qsi_discussion_points = discussion_points,
          .qsi_fraud_alerts = fraud_alerts,
          .qsi_free_text_notes = free_text_notes,
          .stt_model_version = UnlessEmpty(stt_version),
          .pii_model_version = UnlessEmpty(pii_version),
          .eoc_model_version = UnlessEmpty(eoc_version),
          .inbound_model_parameters = UnlessEmpty(inbound_parameters),
          .outbound_model_parameters = UnlessEmpty(outbound_parameters)};
}

std::optional<RemoteInferencingConfigInternal> ToRemoteProduct(const std::string& endpoint) {
  if (endpoint.empty()) return std::nullopt;
  return RemoteInferencingConfigInternal{endpoint};
}

// The engine has no use for the hours of downloads, nor for the ..._config_set flags.
void TakeCommonSettings(const xlink::CommonSettings& from, SettingsInternal& to) {
  const auto& [is_toggle_ability_enabled, is_stream_control_enabled, is_incoming_nc_synthesis_ability_enabled,
               is_incoming_se_synthesis_ability_enabled, se_outbound_parameters, se_inbound_parameters,
               is_outgoing_at_synthesis_ability_enabled, is_incoming_at_synthesis_ability_enabled,
               at_outbound_parameters, at_inbound_parameters, enable_talvo_mic_by_default,
               enable_talvo_speaker_by_default, is_volume_optimization_enabled, is_echo_cancellation_enabled,
               is_mic_mute_allowed, is_speaker_mute_allowed, is_voice_personalization_enabled,
               is_hear_your_voice_enabled, is_feedback_submission_enabled, time_zone, widget_config,
               download_preferences, auto_enable_talvo_on_launch, is_speech_intelligence_enabled,
               is_voice_selection_disabled, app_config_cdn_url, settings_last_updated_at,
               microphone_volume_configuration, speaker_volume_configuration,
               at_remote_inferencing_sip_endpoint, nc_remote_inferencing_sip_endpoint,
               at_remote_inferencing_config_set, nc_remote_inferencing_config_set,
               se_remote_inferencing_sip_endpoint, se_remote_inferencing_config_set] = from;
  to.is_toggle_ability_enabled = is_toggle_ability_enabled;
  to.is_stream_control_enabled = is_stream_control_enabled;
  to.is_incoming_nc_synthesis_ability_enabled = is_incoming_nc_synthesis_ability_enabled;
  to.is_incoming_se_synthesis_ability_enabled = is_incoming_se_synthesis_ability_enabled;
  to.se_outbound_parameters = se_outbound_parameters;
  to.se_inbound_parameters = se_inbound_parameters;
  to.is_outgoing_at_synthesis_ability_enabled = is_outgoing_at_synthesis_ability_enabled;
  to.is_incoming_at_synthesis_ability_enabled = is_incoming_at_synthesis_ability_enabled;
  to.at_outbound_parameters = at_outbound_parameters;
  to.at_inbound_parameters = at_inbound_parameters;
  to.enable_talvo_mic_by_default = enable_talvo_mic_by_default;
  to.enable_talvo_speaker_by_default = enable_talvo_speaker_by_default;
  to.is_volume_optimization_enabled = is_volume_optimization_enabled;
  to.is_echo_cancellation_enabled = is_echo_cancellation_enabled;
  to.is_mic_mute_allowed = is_mic_mute_allowed;
  to.is_speaker_mute_allowed = is_speaker_mute_allowed;
  to.is_voice_personalization_enabled = is_voice_personalization_enabled;
  to.is_hear_your_voice_enabled = is_hear_your_voice_enabled;
  to.is_feedback_submission_enabled = is_feedback_submission_enabled;
  to.time_zone = time_zone;
  const auto& [is_widget_enabled, is_widget_closeable] = widget_config;
  to.widget_config = {is_widget_enabled, is_widget_closeable};
  to.auto_enable_talvo_on_launch = auto_enable_talvo_on_launch;
  to.is_speech_intelligence_enabled = is_speech_intelligence_enabled;
  to.is_voice_selection_disabled = is_voice_selection_disabled;
  to.app_config_cdn_url = app_config_cdn_url;
  to.settings_last_updated_at = settings_last_updated_at;
  const auto& [adjusts_microphone, follows_microphone] = microphone_volume_configuration;
  to.is_microphone_volume_adjustment_enabled = adjusts_microphone;
  to.is_sync_with_selected_microphone = follows_microphone;
  const auto& [adjusts_speaker, follows_speaker] = speaker_volume_configuration;
  to.is_speaker_volume_adjustment_enabled = adjusts_speaker;
  to.is_sync_with_selected_speaker = follows_speaker;
  to.is_volume_change_enabled = adjusts_microphone || adjusts_speaker;
  to.remote_inferencing = {.at = ToRemoteProduct(at_remote_inferencing_sip_endpoint),
                           .nc = ToRemoteProduct(nc_remote_inferencing_sip_endpoint),
                           .se = ToRemoteProduct(se_remote_inferencing_sip_endpoint)};
}

void TakeOptionalSettings(const xlink::OptionalSettings& from, Settings& to) {
  const auto& [outbound_state, has_outbound_state, inbound_state, has_inbound_state, translation,
               has_translation, speech_intelligence, has_speech_intelligence] = from;
  to.outbound_requested_synthesis_state = If(has_outbound_state, outbound_state);
  to.inbound_requested_synthesis_state = If(has_inbound_state, inbound_state);
  if (has_translation) to.lt_configuration = ToTranslation(translation);
  if (has_speech_intelligence) to.qsi_configuration = ToSpeechIntelligence(speech_intelligence);
}

SettingsInternal ToSettings(const xlink::Settings& settings) {
  SettingsInternal result;
  TakeCommonSettings(settings, result);
  TakeOptionalSettings(settings, result);
  return result;
}

Preferences ToPreferences(const xlink::CommonPreferences& preferences) {
  const auto& [at, inbound_at, nc, inbound_nc, se, inbound_se, voice, last_active_tab,
               is_speaker_voice_personalized, app_guide_pending] = preferences;
  return {.is_at_synthesis_enabled = at,
          .is_inbound_at_synthesis_enabled = inbound_at,
          .is_nc_synthesis_enabled = nc,
          .is_inbound_nc_synthesis_enabled = inbound_nc,
          .is_se_synthesis_enabled = se,
          .is_inbound_se_synthesis_enabled = inbound_se,
          .voice = static_cast<VoiceType>(voice),
          .last_active_tab = ToModelType(last_active_tab),
          .is_speaker_voice_personalized = is_speaker_voice_personalized,
          .app_guide_pending = app_guide_pending};
}

SpeakerEnrollmentConfig ToEnrollment(const xlink::SpeakerEnrollmentConfig& config) {
  const auto& [enabled_at, speaker_embedding, model_version] = config;
  return {enabled_at, speaker_embedding, model_version};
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
  for (const auto& [feature_key, ml_model_key, language_code] : from.sdk_features.sdk_features)
    to.sdk_features->sdk_features.push_back({feature_key, ml_model_key, language_code});
}

// ---- Ways to log in

AuthConfig ToAuthConfig(const xlink::AuthConfig& config) {
  const auto& [mode, idp_id] = config;
  return {static_cast<AuthenticationMechanism>(mode), idp_id};
}

// ---- Call insights

CallMetrics ToMetrics(const xlink::CallMetrics& metrics) {
  const auto& [call, agent_talk, customer_talk, at, nc, inbound_nc, se, inbound_se, lt, inbound_lt] = metrics;
  return {.call_duration = call,
          .agent_talk_duration = agent_talk,
          .customer_talk_duration = customer_talk,
          .at_engaged_duration = at,
          .nc_engaged_duration = nc,
          .inbound_nc_engaged_duration = inbound_nc,
          .se_engaged_duration = se,
          .inbound_se_engaged_duration = inbound_se,
          .lt_engaged_duration = lt,
          .inbound_lt_engaged_duration = inbound_lt};
}

std::optional<InsightsFeedback> ToFeedback(const xlink::InsightsFeedback& feedback) {
  const auto& [rating, reason] = feedback;
  if (rating.empty()) return std::nullopt;
  return InsightsFeedback{rating, UnlessEmpty(reason)};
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
  const auto& [version, download, force_update_days, download_url, sha_256_hash] = update;
  const auto& [start_time, end_time, network_throttle_speed_in_kbps] = download;
  return {.is_update_available = !version.empty(),
          .version = version,
          .download_url = download_url,
          .sha_256_hash = sha_256_hash,
          .force_update_days = force_update_days,
          .network_throttle_speed_in_kbps = network_throttle_speed_in_kbps,
          .start_time = start_time,
          .end_time = end_time};
}

SelectedModelInfo from_cloud(const xlink::ModelInfo& model) {
  const auto& [model_type, is_download_required, model_version, is_outbound, source_accent, target_accent,
               model_retentions_limit, destination_path, ml_model_key, is_dynamic] = model;
  return {.model_type = ToModelType(model_type),
          .is_download_required = is_download_required,
          .model_version = model_version,
          .is_outbound = is_outbound,
          .source_accent = source_accent,
          .target_accent = target_accent,
          .model_retentions_limit = Clamp(model_retentions_limit),
          .destination_path = destination_path,
          .ml_model_key = ml_model_key,
          .is_dynamic = is_dynamic};
}

std::vector<SelectedModelInfo> from_cloud(const xlink::SelectedModelsEventData& selected) {
  std::vector<SelectedModelInfo> result;
  for (const xlink::ModelInfo& model : selected.models) result.push_back(from_cloud(model));
  return result;
}

CallListEventData from_cloud(const xlink::CallListEventData& calls) {
  CallListEventData result{from_cloud(calls.result)};
  for (const auto& [call_id, start_time, end_time] : calls.calls)
    result.calls.push_back({call_id, start_time, end_time});
  return result;
}

InsightsData from_cloud(const xlink::InsightsData& insights) {
  const auto& [call_id, start_time, end_time, analysis_status, metrics, summary, action_items,
               discussion_points, alerts, additional_comments] = insights;
  InsightsData result;
  result.call_id = call_id;
  result.start_time = UnlessEmpty(start_time);
  result.end_time = UnlessEmpty(end_time);
  result.analysis_status = analysis_status;
  result.metrics = ToMetrics(metrics);
  result.summary = {summary.content, ToFeedback(summary.feedback)};
  result.action_items = {action_items.content, ToFeedback(action_items.feedback)};
  result.discussion_points = {discussion_points.discussion_points, ToFeedback(discussion_points.feedback)};
  result.alerts.emplace();
  for (const auto& [alert_type, content, severity] : alerts)
    result.alerts->push_back({alert_type, content, severity});
  result.additional_comments = additional_comments;
  return result;
}

CallInsightsEventData from_cloud(const xlink::CallInsightsEventData& insights) {
  CallInsightsEventData result{from_cloud(insights.result), insights.call_id};
  if (result.result.success) result.insights = from_cloud(insights.data);
  return result;
}

// ---- To the cloud half

xlink::OAuth2Config to_cloud(const OAuth2Config& config) {
  const auto& [mechanism, code, code_verifier, audience, redirect_uri] = config;
  return {.mechanism = static_cast<std::uint8_t>(mechanism),
          .code = code,
          .code_verifier = code_verifier,
          .audience = audience,
          .redirect_uri = redirect_uri};
}

xlink::OnboardingForm to_cloud(const OnboardingForm& form) {
  const auto& [first_name, last_name, organization_name, designation, headcount_range, industry,
               interested_features] = form;
  return {.first_name = first_name,
          .last_name = last_name,
          .organization_name = organization_name,
          .designation = designation,
          .headcount_range = headcount_range,
          .industry = industry,
          .interested_features = interested_features};
}

xlink::UserPreferences to_cloud(const PreferenceUpdate& update) {
  const auto& [key, value, reason, updated_by] = update;
  xlink::UserPreferences result;
  result.value_type = static_cast<std::uint8_t>(value.index());
  result.preference_key = key;
  if (const auto* flag = std::get_if<bool>(&value)) result.bool_value = *flag;
  if (const auto* number = std::get_if<int>(&value)) result.int_value = *number;
  if (const auto* text = std::get_if<std::string>(&value)) result.string_value = *text;
  if (const auto* enrolment = std::get_if<SpeakerEnrollmentConfig>(&value)) {
    const auto& [enabled_at, speaker_embedding, model_version] = *enrolment;
    result.speaker_enrollment_config = {enabled_at, speaker_embedding, model_version};
  }
  result.reason = reason;
  result.updated_by = updated_by;
  return result;
}

xlink::UpdateCallInsightsData to_cloud(const UpdateCallInsightsData& changes) {
  const auto& [additional_comments, feedbacks] = changes;
  xlink::UpdateCallInsightsData result{additional_comments};
  for (const auto& [feedback_type, rating, dislike_reason] : feedbacks)
    result.feedback_items.push_back({feedback_type, rating, dislike_reason.value_or("")});
  return result;
}

}  // namespace talvo::cloud_interop
