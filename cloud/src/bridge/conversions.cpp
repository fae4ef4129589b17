// Moves each record into its other form, each field by its name. What both forms share moves last, as one. Taking
// a record apart only counts its fields, so that a new one doesn't compile until it has a place here.
#include "bridge/conversions.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "utils/text/unicode.h"

namespace talvo_sdk::bridge {

namespace enums = types::enums;
namespace structs = types::structs;

namespace {

// The to_bridge overloads flatten the service's records for the bridge, and from_bridge goes the
// other way. An absent text becomes an empty one and an absent record a default one; where the
// difference matters, a has_ flag goes along. Numbers that arrive for an enum are brought into its
// range before the cast. Records come by value and are emptied field by field, so whatever is
// derived from a field has to be read before that field is moved out.
std::string or_empty(std::optional<std::string> text) {
  return text ? std::move(*text) : std::string();
}

// The element type of the result is whatever to_bridge returns for a From, which must therefore be
// default-constructible. Order and length stay the same, and an empty list gives an empty one.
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
  // With a last value of 3, the number 2 stays 2 and 200 becomes 3. This holds only if the values
  // run from 0 without gaps and `last` is the highest, so an enum that grows at its end needs its
  // callers changed too.
  return static_cast<Enum>(std::min(number, static_cast<std::uint8_t>(last)));
}

// The number in value_type says which one of the value fields counts; the others are ignored,
// whatever they hold.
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
      // The bridge has no flag for an absent enrollment here, so one with all three fields empty
      // stands for none and becomes an empty optional. A single filled field is enough to keep the
      // record.
      const bool empty = enrollment.enabled_at.empty() && enrollment.speaker_embedding.empty() &&
                         enrollment.speaker_embedding_model_version.empty();
      return empty ? std::nullopt : std::optional(std::move(enrollment));
    }
    // A number above 3 isn't an error: it gives the same value as a boolean preference that is
    // off.
    default:
      return false;
  }
}

}  // namespace

// ---- Settings

xlink::LtConfiguration to_bridge(structs::LtConfiguration translation) {
  xlink::LtConfiguration converted;
  // The flag keeps apart an absent crossfade configuration and one that happens to equal the
  // default, since both look the same in the field below.
  converted.has_lt_audio_crossfade_config = translation.lt_audio_crossfade_config.has_value();
  converted.lt_audio_crossfade_config =
      translation.lt_audio_crossfade_config.value_or(structs::LtAudioCrossfadeConfig());
  // Assigning through the base writes the shared fields only and leaves the two set above as they
  // are.
  static_cast<structs::CommonLtConfiguration&>(converted) = std::move(translation);
  return converted;
}

xlink::QsiConfiguration to_bridge(structs::QsiConfiguration intelligence) {
  // Nine names for nine fields: a tenth in the record stops the build here. The names themselves
  // aren't used.
  [[maybe_unused]] const auto& [action_items, discussion_points, fraud_alerts, free_text_notes, stt, pii, eoc,
                                inbound, outbound] = intelligence;
  return {.qsi_action_items = intelligence.qsi_action_items,
          .qsi_discussion_points = intelligence.qsi_discussion_points,
          .qsi_fraud_alerts = intelligence.qsi_fraud_alerts,
          .qsi_free_text_notes = intelligence.qsi_free_text_notes,
          .stt_model_version = or_empty(std::move(intelligence.stt_model_version)),
          .pii_model_version = or_empty(std::move(intelligence.pii_model_version)),
          .eoc_model_version = or_empty(std::move(intelligence.eoc_model_version)),
          .inbound_model_parameters = or_empty(std::move(intelligence.inbound_model_parameters)),
          .outbound_model_parameters = or_empty(std::move(intelligence.outbound_model_parameters))};
}

xlink::OptionalSettings to_bridge(structs::OptionalSettings settings) {
  [[maybe_unused]] const auto& [outbound_synthesis, inbound_synthesis, translation, intelligence] = settings;
  const bool has_translation = settings.lt_configuration.has_value();
  const bool has_intelligence = settings.qsi_configuration.has_value();
  // A switch that was never set arrives as false with its flag false, one that was turned off as
  // false with its flag true. Readers have to look at the flag first.
  return {.outbound_requested_synthesis_state = settings.outbound_requested_synthesis_state.value_or(false),
          .has_outbound_requested_synthesis_state = settings.outbound_requested_synthesis_state.has_value(),
          .inbound_requested_synthesis_state = settings.inbound_requested_synthesis_state.value_or(false),
          .has_inbound_requested_synthesis_state = settings.inbound_requested_synthesis_state.has_value(),
          .lt_configuration = to_bridge_or_empty(std::move(settings.lt_configuration)),
          .has_lt_configuration = has_translation,
          .qsi_configuration = to_bridge_or_empty(std::move(settings.qsi_configuration)),
          .has_qsi_configuration = has_intelligence};
}

xlink::Settings to_bridge(structs::Settings settings) {
  // Both names refer to base parts of the same record. The parts don't overlap, so each can be
  // moved out without touching the other: the common one as it is, the optional one through its
  // own conversion.
  structs::CommonSettings& common = settings;
  structs::OptionalSettings& optional = settings;
  return {std::move(common), to_bridge(std::move(optional))};
}

xlink::Preferences to_bridge(structs::Preferences preferences) {
  xlink::Preferences converted;
  // Without an enrollment the converted record keeps its default one, and no flag tells the two
  // apart.
  if (preferences.speaker_enrollment) {
    converted.speaker_enrollment = std::move(*preferences.speaker_enrollment);
  }
  // Only the shared base part is assigned, so the enrollment set above stays.
  static_cast<structs::CommonPreferences&>(converted) = preferences;
  return converted;
}

// ---- Models

// Where a file comes from, and its digest, are for the download alone.
xlink::ModelInfo to_bridge(structs::ModelInfo model) {
  // Asked for first, while the record is still whole. The bridge gets this text as the model's
  // version, not the field of the record.
  std::string shown_version = model.extract_version_from_path();
  [[maybe_unused]] const auto& [type, is_outbound, is_download_required, version, url, path, sha256,
                                source_accent, target_accent, retentions_limit, key, is_dynamic] = model;
  // An absent destination gives an empty text. A present one goes through to_valid_utf8, because
  // file names of the system need not be valid UTF-8.
  return {
      .model_type = model.model_type,
      .is_download_required = model.is_download_required,
      .model_version = std::move(shown_version),
      .is_outbound = model.is_outbound,
      .source_accent = or_empty(std::move(model.source_accent)),
      .target_accent = or_empty(std::move(model.target_accent)),
      .model_retentions_limit = model.model_retentions_limit,
      .destination_path = model.destination_path ? text::to_valid_utf8(model.destination_path->native()) : "",
      .ml_model_key = or_empty(std::move(model.ml_model_key)),
      .is_dynamic = model.is_dynamic};
}

xlink::SelectedModelsEventData to_bridge(structs::SelectedModelsEventData selected) {
  return {all_to_bridge(std::move(selected.models))};
}

// ---- The session

xlink::ActivationEventData to_bridge(structs::ActivationEventData activation) {
  // Has to be read before the initializer below, which moves the features out ahead of setting
  // has_sdk_features; a container that has been moved from no longer tells whether it was empty.
  const bool has_features = !activation.sdk_features.sdk_features.empty();
  xlink::ActivationEventData converted{.machine_name = std::move(activation.machine_name),
                                       .headset = std::move(activation.headset),
                                       .speaker = std::move(activation.speaker),
                                       .device_ready = activation.device_ready,
                                       .user = std::move(activation.user),
                                       .group = std::move(activation.group),
                                       .supported_model_types = std::move(activation.supported_model_types),
                                       .sdk_features = std::move(activation.sdk_features),
                                       .has_sdk_features = has_features,
                                       .settings = to_bridge(std::move(activation.settings)),
                                       .preferences = to_bridge(std::move(activation.preferences)),
                                       .workspace_key = std::move(activation.workspace_key),
                                       .login_id = std::move(activation.login_id),
                                       .agent_id = activation.agent_id,
                                       .team_id = activation.team_id,
                                       .workspace_id = activation.workspace_id};
  // The cast and the move concern the SdkResult part alone. None of its fields is taken above, so
  // it is still whole, and the fields already converted aren't overwritten.
  static_cast<structs::SdkResult&>(converted) = std::move(activation);
  return converted;
}

xlink::HeartbeatEventData to_bridge(structs::HeartbeatEventData heartbeat) {
  [[maybe_unused]] const auto& [user, group, supported_model_types, features, settings] = heartbeat;
  // Read ahead of the move, as for the activation.
  const bool has_features = !heartbeat.sdk_features.sdk_features.empty();
  return {.user = std::move(heartbeat.user),
          .group = std::move(heartbeat.group),
          .supported_model_types = std::move(heartbeat.supported_model_types),
          .sdk_features = std::move(heartbeat.sdk_features),
          .has_sdk_features = has_features,
          .settings = to_bridge(std::move(heartbeat.settings))};
}

xlink::AuthConfig to_bridge(structs::AuthConfig login) {
  // The nested metadata is flattened: its idp_id moves up beside the mode.
  return {.mode = login.mode, .idp_id = std::move(login.metadata.idp_id)};
}

xlink::InstallerIdVerifyEventData to_bridge(structs::InstallerIdVerifyEventData verified) {
  // A reference, so that the moves below empty the record itself instead of a copy.
  structs::AppConfig& app = verified.app_config;
  xlink::InstallerIdVerifyEventData converted{
      .installer_id = std::move(verified.installer_id),
      .group_id = std::move(verified.group_id),
      .app_config = {.default_authentication_modes =
                         all_to_bridge(std::move(app.default_authentication_modes)),
                     .endpoint_authentication_mode = to_bridge(std::move(app.endpoint_authentication_mode))},
      .status = verified.status};
  // Moves the SdkResult part only; the fields taken above belong to the derived record.
  static_cast<structs::SdkResult&>(converted) = std::move(verified);
  return converted;
}

// ---- Call insights

xlink::InsightsFeedback to_bridge(structs::InsightsFeedback feedback) {
  return {.rating = std::move(feedback.rating), .reason = or_empty(std::move(feedback.reason))};
}

xlink::InsightsAlert to_bridge(structs::InsightsAlert alert) {
  return {.alert_type = std::move(alert.alert_type),
          .content = std::move(alert.content),
          .severity = or_empty(std::move(alert.severity))};
}

xlink::InsightsData to_bridge(structs::InsightsData insights) {
  // value_or on a moved optional moves its content out instead of copying it. An absent summary
  // becomes an empty one, whose feedback is absent in turn and so comes out empty as well; the
  // same goes for the next two. No flags go along, so the receiver can't tell a missing part from
  // an empty one.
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
  // Without data the result and the call's id still go over, beside an empty record.
  return {std::move(insights.result), std::move(insights.call_id),
          to_bridge_or_empty(std::move(insights.data))};
}

// ---- From the engine half

structs::SdkInitConfig from_bridge(xlink::SdkInitConfig config) {
  // Any number beyond Production is taken as Production.
  return {.env = to_enum(config.env, enums::Environment::Production),
          .logs_dir = std::move(config.logs_dir),
          .config_dir = std::move(config.config_dir),
          .model_dir = std::move(config.model_dir),
          .dyn_models_dir = std::move(config.dyn_models_dir)};
}

structs::OAuth2Config from_bridge(xlink::OAuth2Config config) {
  // Unknown is the last value here, so a number without a meaning ends up as Unknown.
  return {.mechanism = to_enum(config.mechanism, enums::AuthenticationMechanism::Unknown),
          .code = std::move(config.code),
          .code_verifier = std::move(config.code_verifier),
          .audience = std::move(config.audience),
          .redirect_uri = std::move(config.redirect_uri)};
}

structs::EndpointPreference from_bridge(xlink::UserPreferences preference) {
  structs::EndpointPreference converted{.preference_key = std::move(preference.preference_key),
                                        .reason = std::move(preference.reason),
                                        .updated_by = std::move(preference.updated_by)};
  // Moving the rest after three of its fields were taken is fine, as chosen_value reads none of
  // those three.
  converted.new_value = chosen_value(std::move(preference));
  return converted;
}

structs::UpdateCallInsightsData from_bridge(xlink::UpdateCallInsightsData changes) {
  structs::UpdateCallInsightsData converted{.additional_comments = std::move(changes.additional_comments)};
  // Not const, so that the texts can be moved out of each item; the order of the items is kept.
  for (xlink::UpdateInsightFeedbackItem& item : changes.feedback_items) {
    converted.feedback_items.push_back(
        {.feedback_type = std::move(item.feedback_type), .rating = std::move(item.rating)});
    // The reverse of or_empty: an empty reason counts as none given, and the field keeps its
    // default.
    if (!item.dislike_reason.empty()) {
      converted.feedback_items.back().dislike_reason = std::move(item.dislike_reason);
    }
  }
  return converted;
}

// Unlike to_enum, this doesn't fall back to the last value: a number past RawUsageEvent becomes
// CustomEvent, so that an unknown kind isn't taken for raw usage.
enums::TelemetryEventType telemetry_event_type(std::uint8_t number) {
  const bool known = number <= static_cast<std::uint8_t>(enums::TelemetryEventType::RawUsageEvent);
  return known ? static_cast<enums::TelemetryEventType>(number) : enums::TelemetryEventType::CustomEvent;
}

}  // namespace talvo_sdk::bridge
