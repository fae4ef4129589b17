// Moves each record into its other form. What both forms share moves last, as one.
#include "bridge/conversions.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "utils/text/unicode.h"

namespace talvo_sdk::bridge {

namespace enums = types::enums;
namespace structs = types::structs;

namespace {

std::string or_empty(std::optional<std::string> text) {
  return text ? std::move(*text) : std::string();
}

template <typename From>
auto all_to_bridge(std::vector<From> list) {
  std::vector<decltype(to_bridge(From()))> converted;
  converted.reserve(list.size());
  for (From& each : list) converted.push_back(to_bridge(std::move(each)));
  return converted;
}

// An absent record is an empty one on the bridge.
template <typename From>
auto to_bridge_or_empty(std::optional<From> record) {
  return record ? to_bridge(std::move(*record)) : decltype(to_bridge(From()))();
}

// Whatever lies beyond the last value is taken as the last one.
template <typename Enum>
Enum to_enum(std::uint8_t number, Enum last) {
  return static_cast<Enum>(std::min(number, static_cast<std::uint8_t>(last)));
}

enums::ValueType chosen_value(xlink::UserPreferences preference) {
  switch (preference.value_type) {
    case 0:
      return preference.bool_value;
    case 1:
      return preference.int_value;
    case 2:
      return std::move(preference.string_value);
    case 3: {
      structs::SpeakerEnrollmentConfig& enrollment = preference.speaker_enrollment_config;
      const bool empty = enrollment.enabled_at.empty() && enrollment.speaker_embedding.empty() &&
                         enrollment.speaker_embedding_model_version.empty();
      return empty ? std::nullopt : std::optional(std::move(enrollment));
    }
    default:
      return false;
  }
}

}  // namespace

// ---- Settings

xlink::LtConfiguration to_bridge(structs::LtConfiguration translation) {
  xlink::LtConfiguration converted;
  converted.has_lt_audio_crossfade_config = translation.lt_audio_crossfade_config.has_value();
  converted.lt_audio_crossfade_config =
      translation.lt_audio_crossfade_config.value_or(structs::LtAudioCrossfadeConfig());
  static_cast<structs::CommonLtConfiguration&>(converted) = std::move(translation);
  return converted;
}

xlink::QsiConfiguration to_bridge(structs::QsiConfiguration intelligence) {
  auto& [action_items, discussion_points, fraud_alerts, free_text_notes, stt, pii, eoc, inbound, outbound] =
      intelligence;
  return {.qsi_action_items = action_items,
          .qsi_discussion_points = discussion_points,
          .qsi_fraud_alerts = fraud_alerts,
          .qsi_free_text_notes = free_text_notes,
          .stt_model_version = or_empty(std::move(stt)),
          .pii_model_version = or_empty(std::move(pii)),
          .eoc_model_version = or_empty(std::move(eoc)),
          .inbound_model_parameters = or_empty(std::move(inbound)),
          .outbound_model_parameters = or_empty(std::move(outbound))};
}

xlink::OptionalSettings to_bridge(structs::OptionalSettings settings) {
  auto& [outbound_synthesis, inbound_synthesis, translation, intelligence] = settings;
  const bool has_translation = translation.has_value(), has_intelligence = intelligence.has_value();
  return {.outbound_requested_synthesis_state = outbound_synthesis.value_or(false),
          .has_outbound_requested_synthesis_state = outbound_synthesis.has_value(),
          .inbound_requested_synthesis_state = inbound_synthesis.value_or(false),
          .has_inbound_requested_synthesis_state = inbound_synthesis.has_value(),
          .lt_configuration = to_bridge_or_empty(std::move(translation)),
          .has_lt_configuration = has_translation,
          .qsi_configuration = to_bridge_or_empty(std::move(intelligence)),
          .has_qsi_configuration = has_intelligence};
}

xlink::Settings to_bridge(structs::Settings settings) {
  structs::CommonSettings& common = settings;
  structs::OptionalSettings& optional = settings;
  return {std::move(common), to_bridge(std::move(optional))};
}

xlink::Preferences to_bridge(structs::Preferences preferences) {
  xlink::Preferences converted;
  if (preferences.speaker_enrollment) {
    converted.speaker_enrollment = std::move(*preferences.speaker_enrollment);
  }
  static_cast<structs::CommonPreferences&>(converted) = preferences;
  return converted;
}

// ---- Models

// Where a file comes from, and its digest, are for the download alone.
xlink::ModelInfo to_bridge(structs::ModelInfo model) {
  std::string shown_version = model.extract_version_from_path();
  auto& [type, is_outbound, is_download_required, version, url, path, sha256, source_accent, target_accent,
         retentions_limit, key, is_dynamic] = model;
  return {.model_type = type,
          .is_download_required = is_download_required,
          .model_version = std::move(shown_version),
          .is_outbound = is_outbound,
          .source_accent = or_empty(std::move(source_accent)),
          .target_accent = or_empty(std::move(target_accent)),
          .model_retentions_limit = retentions_limit,
          .destination_path = path ? text::to_valid_utf8(path->native()) : "",
          .ml_model_key = or_empty(std::move(key)),
          .is_dynamic = is_dynamic};
}

xlink::SelectedModelsEventData to_bridge(structs::SelectedModelsEventData selected) {
  return {all_to_bridge(std::move(selected.models))};
}

// ---- The session

xlink::ActivationEventData to_bridge(structs::ActivationEventData activation) {
  const bool has_features = !activation.sdk_features.sdk_features.empty();
  return {{activation.success, activation.error_type, std::move(activation.message)},
          std::move(activation.machine_name),
          std::move(activation.headset),
          std::move(activation.speaker),
          activation.device_ready,
          std::move(activation.user),
          std::move(activation.group),
          std::move(activation.supported_model_types),
          std::move(activation.sdk_features),
          has_features,
          to_bridge(std::move(activation.settings)),
          to_bridge(std::move(activation.preferences)),
          std::move(activation.workspace_key),
          std::move(activation.login_id),
          activation.agent_id,
          activation.team_id,
          activation.workspace_id};
}

xlink::HeartbeatEventData to_bridge(structs::HeartbeatEventData heartbeat) {
  auto& [user, group, supported_model_types, features, settings] = heartbeat;
  const bool has_features = !features.sdk_features.empty();
  return {std::move(user),     std::move(group), std::move(supported_model_types),
          std::move(features), has_features,     to_bridge(std::move(settings))};
}

xlink::AuthConfig to_bridge(structs::AuthConfig login) {
  return {login.mode, std::move(login.metadata.idp_id)};
}

xlink::InstallerIdVerifyEventData to_bridge(structs::InstallerIdVerifyEventData verified) {
  return {{verified.success, verified.error_type, std::move(verified.message)},
          std::move(verified.installer_id),
          std::move(verified.group_id),
          {all_to_bridge(std::move(verified.app_config.default_authentication_modes)),
           to_bridge(std::move(verified.app_config.endpoint_authentication_mode))},
          verified.status};
}

// ---- Call insights

xlink::InsightsFeedback to_bridge(structs::InsightsFeedback feedback) {
  return {std::move(feedback.rating), or_empty(std::move(feedback.reason))};
}

xlink::InsightsAlert to_bridge(structs::InsightsAlert alert) {
  return {std::move(alert.alert_type), std::move(alert.content), or_empty(std::move(alert.severity))};
}

xlink::InsightsData to_bridge(structs::InsightsData insights) {
  auto summary = std::move(insights.summary).value_or(structs::InsightsSummary());
  auto action_items = std::move(insights.action_items).value_or(structs::InsightsActionItems());
  auto points = std::move(insights.discussion_points).value_or(structs::InsightsDiscussionPoints());
  return {
      .call_id = std::move(insights.call_id),
      .start_time = or_empty(std::move(insights.start_time)),
      .end_time = or_empty(std::move(insights.end_time)),
      .analysis_status = or_empty(std::move(insights.analysis_status)),
      .metrics = insights.metrics.value_or(structs::CallMetrics()),
      .summary = {std::move(summary.content), to_bridge_or_empty(std::move(summary.feedback))},
      .action_items = {std::move(action_items.content), to_bridge_or_empty(std::move(action_items.feedback))},
      .discussion_points = {std::move(points.discussion_points),
                            to_bridge_or_empty(std::move(points.feedback))},
      .alerts = all_to_bridge(std::move(insights.alerts).value_or(std::vector<structs::InsightsAlert>())),
      .additional_comments = or_empty(std::move(insights.additional_comments))};
}

xlink::CallInsightsEventData to_bridge(structs::CallInsightsEventData insights) {
  return {std::move(insights.result), std::move(insights.call_id),
          to_bridge_or_empty(std::move(insights.data))};
}

// ---- From the engine half

structs::SdkInitConfig from_bridge(xlink::SdkInitConfig config) {
  return {to_enum(config.env, enums::Environment::Production), std::move(config.logs_dir),
          std::move(config.config_dir), std::move(config.model_dir), std::move(config.dyn_models_dir)};
}

structs::OAuth2Config from_bridge(xlink::OAuth2Config config) {
  return {to_enum(config.mechanism, enums::AuthenticationMechanism::Unknown), std::move(config.code),
          std::move(config.code_verifier), std::move(config.audience), std::move(config.redirect_uri)};
}

structs::EndpointPreference from_bridge(xlink::UserPreferences preference) {
  structs::EndpointPreference converted{std::move(preference.preference_key), false,
                                        std::move(preference.reason), std::move(preference.updated_by)};
  converted.new_value = chosen_value(std::move(preference));
  return converted;
}

structs::UpdateCallInsightsData from_bridge(xlink::UpdateCallInsightsData changes) {
  structs::UpdateCallInsightsData converted{std::move(changes.additional_comments), {}};
  for (xlink::UpdateInsightFeedbackItem& item : changes.feedback_items) {
    converted.feedback_items.push_back({std::move(item.feedback_type), std::move(item.rating), std::nullopt});
    if (!item.dislike_reason.empty()) {
      converted.feedback_items.back().dislike_reason = std::move(item.dislike_reason);
    }
  }
  return converted;
}

enums::TelemetryEventType telemetry_event_type(std::uint8_t number) {
  const bool known = number <= static_cast<std::uint8_t>(enums::TelemetryEventType::RawUsageEvent);
  return known ? static_cast<enums::TelemetryEventType>(number) : enums::TelemetryEventType::CustomEvent;
}

}  // namespace talvo_sdk::bridge
