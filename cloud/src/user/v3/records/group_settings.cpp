// The fields of the group's settings, and what the host is told of them.
#include "user/v3/records/group_settings.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {

json::EnumNames json_names(SynthesisMode) {
  using enum SynthesisMode;
  static constexpr json::EnumName names[] = {{BiDirectional, "BiDirectional", "bi-directional"},
                                             {Inbound, "Inbound", "inbound"},
                                             {Outbound, "Outbound", "outbound"}};
  return names;
}

json::EnumNames json_names(PerformanceTier) {
  using enum PerformanceTier;
  static constexpr json::EnumName names[] = {{Standard, "Standard", "standard"},
                                             {Advanced, "Advanced", "advanced"}};
  return names;
}

void RemoteInferencingConfig::fields(json::Fields& f) {
  f.optional("sipEndpoint", sip_endpoint);
}

void AtConfiguration::fields(json::Fields& f) {
  f.optional("atFallbackFeatureKey", at_fallback_feature_key);
  f.optional("audioQualityInKHz", audio_quality_in_k_hz);
  f.optional("modelVersion", model_version);
  f.optional("performanceTier", performance_tier);
  f.optional("sourceAccent", source_accent);
  f.optional("targetAccent", target_accent);
  f.optional("atMode", at_mode);
  f.optional("modelParameters", model_parameters);
  f.optional("inboundModelParameters", inbound_model_parameters);
  f.optional("inboundTargetAccent", inbound_target_accent);
  f.optional("inboundModelVersion", inbound_model_version);
  f.optional("remoteInferencingConfig", remote_inferencing_config);
}

SynthesisStates AtConfiguration::get_synthesis_states() const {
  return {.outbound = at_mode != SynthesisMode::Inbound, .inbound = at_mode != SynthesisMode::Outbound};
}

void NcConfiguration::fields(json::Fields& f) {
  f.optional("audioQualityInKHz", audio_quality_in_k_hz);
  f.optional("inboundModelVersion", inbound_model_version);
  f.required("ncMode", nc_mode);
  f.optional("outboundModelVersion", outbound_model_version);
  f.optional("performanceTier", performance_tier);
  f.optional("remoteInferencingConfig", remote_inferencing_config);
}

void SeConfiguration::fields(json::Fields& f) {
  f.optional("inboundModelVersion", inbound_model_version);
  f.required("seMode", se_mode);
  f.optional("outboundModelVersion", outbound_model_version);
  f.optional("outboundModelParameters", outbound_model_parameters);
  f.optional("inboundModelParameters", inbound_model_parameters);
  f.optional("remoteInferencingConfig", remote_inferencing_config);
}

void GroupSettings::fields(json::Fields& f) {
  f.required("timezone", timezone);
  f.required("appVersion", app_version);
  f.required("endpointAuthenticationMode", endpoint_authentication_mode);
  f.defaulted("isFeedbackSubmissionEnabled", is_feedback_submission_enabled);
  f.required("isToggleAbilityEnabled", is_toggle_ability_enabled);
  f.defaulted("isStreamControlEnabled", is_stream_control_enabled);
  f.required("hbFrequencyInSeconds", hb_frequency_in_seconds);
  f.optional("countersFrequencyInSeconds", counters_frequency_in_seconds);
  f.optional("callCounterFrequencyInSeconds", call_counter_frequency_in_seconds);
  f.required("enableTalvoMicByDefault", enable_talvo_mic_by_default);
  f.required("enableTalvoSpeakerByDefault", enable_talvo_speaker_by_default);
  f.required("isVolumeOptimizationEnabled", is_volume_optimization_enabled);
  f.defaulted("isEchoCancellationEnabled", is_echo_cancellation_enabled);
  f.required("isVoicePersonalizationEnabled", is_voice_personalization_enabled);
  f.defaulted("isHearYourVoiceEnabled", is_hear_your_voice_enabled);
  f.defaulted("widgetConfiguration", widget_configuration);
  f.optional("atConfiguration", at_configuration);
  f.optional("ncConfiguration", nc_configuration);
  f.optional("seConfiguration", se_configuration);
  f.required("downloadPreferences", download_preferences);
  f.optional("ltConfiguration", lt_configuration);
  f.required("isMicMuteAllowed", is_mic_mute_allowed);
  f.required("isSpeakerMuteAllowed", is_speaker_mute_allowed);
  f.defaulted("autoEnableTalvoOnLaunch", auto_enable_talvo_on_launch);
  f.defaulted("isVoiceSelectionDisabled", is_voice_selection_disabled);
  f.defaulted("appConfigCdnUrl", app_config_cdn_url).shown_without_query();
  f.required("lastUpdatedAt", last_updated_at);
  f.array_may_end_here();
  f.optional("modelsRetentionLimit", models_retention_limit);
  f.optional("qsiConfiguration", qsi_configuration);
  f.optional("microphoneVolumeConfiguration", microphone_volume_configuration);
  f.optional("speakerVolumeConfiguration", speaker_volume_configuration);
}

types::structs::Settings GroupSettings::to_settings() const {
  const AtConfiguration at = at_configuration.value_or(AtConfiguration());
  const NcConfiguration nc = nc_configuration.value_or(NcConfiguration());
  const SeConfiguration se = se_configuration.value_or(SeConfiguration());
  const auto sip_endpoint = [](const std::optional<RemoteInferencingConfig>& remote) {
    return remote ? remote->sip_endpoint : "";
  };

  types::structs::Settings settings{{
      .is_toggle_ability_enabled = is_toggle_ability_enabled,
      .is_stream_control_enabled = is_stream_control_enabled,
      .is_incoming_nc_synthesis_ability_enabled = nc.nc_mode != SynthesisMode::Outbound,
      .is_incoming_se_synthesis_ability_enabled = se.se_mode != SynthesisMode::Outbound,
      .se_outbound_parameters = se.outbound_model_parameters,
      .se_inbound_parameters = se.inbound_model_parameters,
      .is_outgoing_at_synthesis_ability_enabled = at.get_synthesis_states().outbound,
      .is_incoming_at_synthesis_ability_enabled = at.get_synthesis_states().inbound,
      .at_outbound_parameters = at.model_parameters,
      .at_inbound_parameters = at.inbound_model_parameters,
      .enable_talvo_mic_by_default = enable_talvo_mic_by_default,
      .enable_talvo_speaker_by_default = enable_talvo_speaker_by_default,
      .is_volume_optimization_enabled = is_volume_optimization_enabled,
      .is_echo_cancellation_enabled = is_echo_cancellation_enabled,
      .is_mic_mute_allowed = is_mic_mute_allowed,
      .is_speaker_mute_allowed = is_speaker_mute_allowed,
      .is_voice_personalization_enabled = is_voice_personalization_enabled,
      .is_hear_your_voice_enabled = is_hear_your_voice_enabled,
      .is_feedback_submission_enabled = is_feedback_submission_enabled,
      .time_zone = timezone,
      .widget_config = widget_configuration,
      .download_preferences = download_preferences,
      .auto_enable_talvo_on_launch = auto_enable_talvo_on_launch,
      .is_voice_selection_disabled = is_voice_selection_disabled,
      .app_config_cdn_url = app_config_cdn_url,
      .settings_last_updated_at = to_text(last_updated_at, {.fraction = times::Fraction::None}),
      .microphone_volume_configuration = microphone_volume_configuration,
      .speaker_volume_configuration = speaker_volume_configuration,
      .at_remote_inferencing_sip_endpoint = sip_endpoint(at.remote_inferencing_config),
      .nc_remote_inferencing_sip_endpoint = sip_endpoint(nc.remote_inferencing_config),
      .at_remote_inferencing_config_set = at.remote_inferencing_config.has_value(),
      .nc_remote_inferencing_config_set = nc.remote_inferencing_config.has_value(),
      .se_remote_inferencing_sip_endpoint = sip_endpoint(se.remote_inferencing_config),
      .se_remote_inferencing_config_set = se.remote_inferencing_config.has_value(),
  }};
  settings.lt_configuration = lt_configuration;
  settings.qsi_configuration = qsi_configuration;
  return settings;
}

}  // namespace talvo_sdk::user::v3
