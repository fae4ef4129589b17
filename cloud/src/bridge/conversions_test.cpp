// What is absent on one side of the bridge and empty on the other, and bytes that no enumeration has.
#include "bridge/conversions.h"

#include <gtest/gtest.h>

#include "utils/json/json.h"

namespace talvo_sdk::bridge {
namespace {

namespace enums = types::enums;
namespace structs = types::structs;

TEST(ToBridge, MarksWhatALoginLacks) {
  const xlink::ActivationEventData empty = to_bridge(structs::ActivationEventData());
  EXPECT_FALSE(empty.success);
  EXPECT_EQ(static_cast<int>(empty.error_type), 22);
  EXPECT_EQ(empty.preferences.voice, enums::VoiceType::Unknown);
  EXPECT_FALSE(empty.has_sdk_features);
  EXPECT_FALSE(empty.settings.has_outbound_requested_synthesis_state);
  EXPECT_FALSE(empty.settings.has_lt_configuration);
  EXPECT_TRUE(empty.settings.lt_configuration.hide_output_text_boundary);
  EXPECT_EQ(empty.settings.lt_configuration.lt_audio_crossfade_config.crossfade_ducking_level, 0.2);
  EXPECT_FALSE(empty.settings.has_qsi_configuration);
}

TEST(ToBridge, CarriesALoginWhole) {
  structs::ActivationEventData login{{.success = true}};
  login.user.id = "u";
  login.sdk_features.sdk_features = {{"feature", "model", "parent"}};
  login.settings.time_zone = "UTC";
  login.settings.outbound_requested_synthesis_state = false;
  login.settings.lt_configuration.emplace().sip_endpoint = "sip";
  login.settings.lt_configuration->lt_audio_crossfade_config.emplace().crossfade_in_ms = 250;
  login.settings.qsi_configuration.emplace().stt_model_version = "1";
  login.preferences.app_guide_pending = true;
  login.preferences.speaker_enrollment = {"at", "embedding", "v"};
  login.workspace_id = 7;

  const xlink::ActivationEventData data = to_bridge(login);
  EXPECT_TRUE(data.success);
  EXPECT_EQ(data.user.id, "u");
  EXPECT_TRUE(data.has_sdk_features);
  EXPECT_EQ(data.sdk_features.sdk_features.at(0).language_code, "parent");
  EXPECT_EQ(data.settings.time_zone, "UTC");
  EXPECT_TRUE(data.settings.has_outbound_requested_synthesis_state);
  EXPECT_FALSE(data.settings.outbound_requested_synthesis_state);
  EXPECT_TRUE(data.settings.has_lt_configuration);
  EXPECT_EQ(data.settings.lt_configuration.sip_endpoint, "sip");
  EXPECT_TRUE(data.settings.lt_configuration.has_lt_audio_crossfade_config);
  EXPECT_EQ(data.settings.lt_configuration.lt_audio_crossfade_config.crossfade_in_ms, 250);
  EXPECT_TRUE(data.settings.has_qsi_configuration);
  EXPECT_EQ(data.settings.qsi_configuration.stt_model_version, "1");
  EXPECT_EQ(data.settings.qsi_configuration.eoc_model_version, "");
  EXPECT_TRUE(data.preferences.app_guide_pending);
  EXPECT_EQ(data.preferences.speaker_enrollment.speaker_embedding, "embedding");
  EXPECT_EQ(data.workspace_id, 7);
}

TEST(ToBridge, ShowsModelsByVersionAndPath) {
  structs::ModelInfo model{.model_type = enums::ModelType::AccentTranslation, .model_version = "x"};
  model.destination_path = "/m\xFF/AT2.1.OV.hdf5";
  const xlink::SelectedModelsEventData selected = to_bridge(structs::SelectedModelsEventData{{model, {}}});
  ASSERT_EQ(selected.models.size(), 2);
  EXPECT_EQ(selected.models[0].model_version, "2.1");
  EXPECT_EQ(selected.models[0].destination_path, "/m\uFFFD/AT2.1.OV.hdf5");
  EXPECT_EQ(selected.models[1].destination_path, "");
}

TEST(ToBridge, MergesAbsentAndEmptyInsights) {
  structs::InsightsData insights{.call_id = "c"};
  insights.summary = {"text", structs::InsightsFeedback{"4", std::nullopt}};
  insights.alerts.emplace().push_back({"type", "content", {}});
  const xlink::CallInsightsEventData event = to_bridge(structs::CallInsightsEventData{{}, "asked", insights});
  EXPECT_EQ(event.call_id, "asked");
  EXPECT_EQ(event.data.call_id, "c");
  EXPECT_EQ(event.data.start_time, "");
  EXPECT_EQ(event.data.summary.content, "text");
  EXPECT_EQ(event.data.summary.feedback.rating, "4");
  EXPECT_EQ(event.data.action_items.feedback.rating, "");
  EXPECT_EQ(event.data.alerts.at(0).content, "content");
  EXPECT_EQ(event.data.metrics.call_duration, 0);
}

TEST(FromBridge, TakesAnyByte) {
  EXPECT_EQ(from_bridge(xlink::SdkInitConfig{.env = 1}).env, enums::Environment::Staging);
  EXPECT_EQ(from_bridge(xlink::SdkInitConfig{.env = 7}).env, enums::Environment::Production);
  EXPECT_EQ(from_bridge(xlink::OAuth2Config{.mechanism = 9}).mechanism,
            enums::AuthenticationMechanism::Unknown);
  EXPECT_EQ(telemetry_event_type(16), enums::TelemetryEventType::RawUsageEvent);
  EXPECT_EQ(telemetry_event_type(17), enums::TelemetryEventType::CustomEvent);
}

TEST(FromBridge, TakesTheValueThatItsTypeNames) {
  const auto value = [](std::uint8_t type, xlink::SpeakerEnrollmentConfig enrollment = {}) {
    const auto preference = from_bridge(
        xlink::UserPreferences{type, "key", 5, true, "text", std::move(enrollment), "reason", "by"});
    EXPECT_EQ(preference.preference_key + preference.reason + preference.updated_by, "keyreasonby");
    return json::write(preference.new_value);
  };
  EXPECT_EQ(value(0), "true");
  EXPECT_EQ(value(1), "5");
  EXPECT_EQ(value(2), "\"text\"");
  EXPECT_EQ(value(3), "null");
  EXPECT_EQ(value(3, {"", "e", ""}),
            R"({"enabledAt":"","speakerEmbedding":"e","speakerEmbeddingModelVersion":""})");
  EXPECT_EQ(value(9), "false");
}

TEST(FromBridge, TakesAnEmptyReasonForNone) {
  const auto changes = from_bridge(xlink::UpdateCallInsightsData{"c", {{"t", "1", ""}, {"t", "2", "why"}}});
  EXPECT_EQ(changes.feedback_items.at(0).dislike_reason, std::nullopt);
  EXPECT_EQ(changes.feedback_items.at(1).dislike_reason, "why");
}

}  // namespace
}  // namespace talvo_sdk::bridge
