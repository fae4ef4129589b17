// The fields of the agent's records, and what they mean in the terms of the current account service.
#include "user/v2/records/user_info.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v2 {

using namespace types::structs;

void AutoUpdateConfig::fields(json::Fields& f) {
  f.defaulted("appUpdateAvailable", app_update_available);
  f.defaulted("modelUpdateAvailable", model_update_available);
  f.defaulted("isATModelReady", is_at_model_ready);
}

void AppV2Config::fields(json::Fields& f) {
  f.required("autoConfiguration", auto_configuration);
  f.required("isSynthesisToggleAbilityEnabled", is_synthesis_toggle_ability_enabled);
  f.required("isIncomingSynthAbilityEnabledV2", is_incoming_synth_ability_enabled_v2);
  f.optional("requestedSynthState", requested_synth_state);
  f.optional("requestedIncomingSynthState", requested_incoming_synth_state);
  f.required("showIncompatibilityMessages", show_incompatibility_messages);
  f.required("isVolumeOptimizationEnabled", is_volume_optimization_enabled);
  f.required("isVolumeChangeEnabled", is_volume_change_enabled);
  f.required("isVoicePersonalisationEnabled", is_voice_personalisation_enabled);
  f.optional("isMicMuteAllowed", is_mic_mute_allowed);
  f.optional("isSpeakerMuteAllowed", is_speaker_mute_allowed);
  f.optional("autoUpdate", auto_update);
  f.required("widgetConfiguration", widget_configuration);
  f.defaulted("autoEnableTalvoOnLaunch", auto_enable_talvo_on_launch);
  f.defaulted("isVoiceSelectionDisabled", is_voice_selection_disabled);
}

void AgentPreferences::fields(json::Fields& f) {
  f.required("agentPreferenceId", agent_preference_id);
  f.defaulted("agentVoice", agent_voice);
  f.required("isAutoLoginEnabled", is_auto_login_enabled);
  f.required("isFeedbackSubmissionEnabled", is_feedback_submission_enabled);
  f.required("isSynthesisEnabled", is_synthesis_enabled);
  f.required("isIncomingSynthesisEnabled", is_incoming_synthesis_enabled);
  f.optional("speakerEnrollment", speaker_enrollment);
}

void AgentInfo::fields(json::Fields& f) {
  f.required("appConfig", app_config);
  f.required("agentPreferences", agent_preferences);
  f.required("agentId", agent_id);
  f.required("isDisabled", is_disabled);
  f.required("teamId", team_id);
  f.required("workspaceId", workspace_id);
  f.required("agentName", agent_name);
  f.required("createdAtUtc", created_at_utc);
  f.optional("lastSeenUtc", last_seen_utc);
  f.required("loginId", login_id);
  f.required("isPasswordTemporary", is_password_temporary);
}

void UserV2Info::fields(json::Fields& f) {
  f.required("LoginId", login_id);
  f.required("WorkspaceKey", workspace_key);
  f.required("ModelType", model_type);
  f.required("IsFallbackNcSynthesisEnabled", is_fallback_nc_synthesis_enabled);
  f.required("AgentInfo", agent_info);
  f.defaulted("SelectedModels", selected_models);
}

// What the older service doesn't know stays off or empty, unless it is named here.
Settings UserV2Info::to_settings() const {
  const AppV2Config& config = agent_info.app_config;
  Settings settings{{
      .is_toggle_ability_enabled = config.is_synthesis_toggle_ability_enabled,
      .is_incoming_nc_synthesis_ability_enabled = config.is_incoming_synth_ability_enabled_v2,
      .se_outbound_parameters = "se_vi_auto",
      .se_inbound_parameters = "se_st_vad_with_rt",
      .is_outgoing_at_synthesis_ability_enabled = true,
      .at_outbound_parameters = "at_vi_auto",
      .at_inbound_parameters = "at_st_vad_with_rt",
      .enable_talvo_mic_by_default = config.auto_configuration,
      .enable_talvo_speaker_by_default = config.auto_configuration,
      .is_volume_optimization_enabled = config.is_volume_optimization_enabled,
      .is_echo_cancellation_enabled = true,
      .is_mic_mute_allowed = config.is_mic_mute_allowed.value_or(false),
      .is_voice_personalization_enabled = config.is_voice_personalisation_enabled,
      .is_hear_your_voice_enabled = true,
      .is_feedback_submission_enabled = agent_info.agent_preferences.is_feedback_submission_enabled,
      .widget_config = config.widget_configuration,
      .auto_enable_talvo_on_launch = config.auto_enable_talvo_on_launch,
      .is_voice_selection_disabled = config.is_voice_selection_disabled,
      .microphone_volume_configuration = {config.is_volume_change_enabled},
      .speaker_volume_configuration = {config.is_volume_change_enabled},
  }};
  settings.outbound_requested_synthesis_state = config.requested_synth_state;
  settings.inbound_requested_synthesis_state = config.requested_incoming_synth_state;
  return settings;
}

Preferences UserV2Info::to_preferences() const {
  const AgentPreferences& chosen = agent_info.agent_preferences;
  const bool translates_accent = model_type == types::enums::ModelType::AccentTranslation;
  const auto& enrollment = chosen.speaker_enrollment;
  return {
      {
          .is_at_synthesis_enabled = translates_accent && chosen.is_synthesis_enabled,
          .is_nc_synthesis_enabled =
              translates_accent ? is_fallback_nc_synthesis_enabled : chosen.is_synthesis_enabled,
          .is_inbound_nc_synthesis_enabled = chosen.is_incoming_synthesis_enabled,
          .voice = chosen.agent_voice,
          .last_active_tab = model_type,
          .is_speaker_voice_personalized = enrollment && !enrollment->speaker_embedding.empty(),
      },
      enrollment,
  };
}

HeartbeatEventData UserV2Info::to_heartbeat_data() const {
  return {
      .user = {.id = agent_info.login_id, .first_name = agent_info.agent_name},
      .group = {.id = workspace_key, .name = workspace_key},
      .supported_model_types = {model_type},
      .settings = to_settings(),
  };
}

ActivationEventData UserV2Info::to_activation_data() const {
  HeartbeatEventData session = to_heartbeat_data();
  ActivationEventData data{{.success = true}};
  data.device_ready = true;
  data.user = std::move(session.user);
  data.group = std::move(session.group);
  data.supported_model_types = std::move(session.supported_model_types);
  data.settings = std::move(session.settings);
  data.preferences = to_preferences();
  data.workspace_key = workspace_key;
  data.login_id = agent_info.login_id;
  data.agent_id = agent_info.agent_id;
  data.team_id = agent_info.team_id;
  data.workspace_id = agent_info.workspace_id;
  return data;
}

}  // namespace talvo_sdk::user::v2
