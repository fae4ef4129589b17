// What changes its form on the way over the bridge.
#include "facade/conversions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

namespace talvo::cloud_interop {
namespace {

using testing::ElementsAre;
using testing::Optional;

// One login fills two records of settings: `settings`, which holds the public types, and
// `settings_internal`, with what the engine keeps to itself. The input sets only a few fields, so
// the test also shows what becomes of those left at their defaults.
TEST(Conversions, LoginCarriesTheGroupsSettingsInBothForms) {
  xlink::ActivationEventData login{{true}};
  login.headset = "mic";
  // The cast stands for a number that this version has no model for. It becomes Unknown and keeps
  // its place in the list instead of being dropped: two types go in, two come out.
  login.supported_model_types = {xlink::ModelType::AccentTranslation, static_cast<xlink::ModelType>(200)};
  login.preferences.last_active_tab = static_cast<xlink::ModelType>(9);
  login.preferences.speaker_enrollment.speaker_embedding = "AAAA";
  login.has_sdk_features = true;
  login.sdk_features.sdk_features = {{"nc_pro", "nc-2", "nc"}};
  login.settings.speaker_volume_configuration.is_speaker_volume_adjustment_enabled = true;
  // Only the flag is set, not the value. So the inbound state is present and false, while the
  // outbound one, without its flag, is absent. A conversion that looked at the value alone would
  // mix up the two.
  login.settings.has_inbound_requested_synthesis_state = true;
  login.settings.nc_remote_inferencing_sip_endpoint = "sip.example.com";
  login.settings.has_qsi_configuration = true;
  login.settings.qsi_configuration.stt_model_version = "3";

  const ActivationEventDataInternal result = from_cloud(login);
  EXPECT_TRUE(result.result.success);
  EXPECT_EQ(result.preferred_mic_uid, "mic");
  EXPECT_THAT(result.features, ElementsAre(ModelType::AccentTranslation, ModelType::Unknown));
  EXPECT_EQ(result.preferences.last_active_tab, ModelType::Unknown);
  EXPECT_EQ(result.preferences_internal.speaker_enrollment.speaker_embedding, "AAAA");
  ASSERT_TRUE(result.sdk_features);
  EXPECT_EQ(result.sdk_features->sdk_features.at(0).parent_feature_key, "nc");
  EXPECT_TRUE(result.settings.is_volume_change_enabled);
  EXPECT_EQ(result.settings.outbound_requested_synthesis_state, std::nullopt);
  EXPECT_THAT(result.settings.inbound_requested_synthesis_state, Optional(false));
  EXPECT_EQ(result.settings_internal.remote_inferencing.ForModel(ModelType::NoiseCancellation),
            "sip.example.com");
  EXPECT_FALSE(result.settings_internal.remote_inferencing.at);
  ASSERT_TRUE(result.settings.qsi_configuration);
  // Inside a configuration that is present, each text still counts by itself: "3" arrives as a
  // value, and the model version that was left empty as nullopt.
  EXPECT_THAT(result.settings.qsi_configuration->stt_model_version, Optional(std::string("3")));
  EXPECT_EQ(result.settings.qsi_configuration->pii_model_version, std::nullopt);
  // Without has_lt_configuration neither half of the translation's settings may appear, the host's
  // or the internal one.
  EXPECT_FALSE(result.settings.lt_configuration);
  EXPECT_FALSE(result.lt_configuration_internal);
}

// A single record of the bridge ends up in two places. Languages and crossfade go to the settings,
// the glossary and the endpoint to lt_configuration_internal. A heartbeat takes the same split as
// a login.
TEST(Conversions, TranslationIsSplitBetweenHostAndSession) {
  xlink::HeartbeatEventData heartbeat;
  heartbeat.settings.has_lt_configuration = true;
  xlink::LtConfiguration& translation = heartbeat.settings.lt_configuration;
  translation.lt_available_languages = {{"en-US", "English", true}};
  translation.lt_ignored_words_glossary = {"Talvo"};
  translation.sip_endpoint = "sip.example.com";
  translation.has_lt_audio_crossfade_config = true;
  // The bridge has 64 bits for these times, the result 32. The largest 64-bit number must become
  // the largest 32-bit one, 2147483647, where a plain cast would give -1. The -250 fits and keeps
  // its sign.
  translation.lt_audio_crossfade_config = {.crossfade_in_ms = std::numeric_limits<std::int64_t>::max(),
                                           .crossfade_out_ms = -250,
                                           .crossfade_ducking_level = 0.25};

  const HeartbeatEventDataInternal result = from_cloud(heartbeat);
  ASSERT_TRUE(result.settings.lt_configuration);
  EXPECT_EQ(result.settings.lt_configuration->lt_available_languages.at(0).display_text, "English");
  const auto& crossfade = result.settings.lt_configuration->lt_audio_crossfade_config;
  ASSERT_TRUE(crossfade);
  EXPECT_EQ(crossfade->crossfade_in_ms, std::numeric_limits<std::int32_t>::max());
  EXPECT_EQ(crossfade->crossfade_out_ms, -250);
  // 0.25 has an exact form as a float, so comparing for equality is sound here; 0.1 would not do.
  EXPECT_EQ(crossfade->crossfade_ducking_level, 0.25F);
  ASSERT_TRUE(result.lt_configuration_internal);
  EXPECT_THAT(result.lt_configuration_internal->glossary_list, ElementsAre("Talvo"));
  EXPECT_EQ(result.lt_configuration_internal->sip_endpoint, "sip.example.com");
}

TEST(Conversions, EmptyTextsOfInsightsAreAbsent) {
  xlink::InsightsData insights{.call_id = "c1", .start_time = "10:00"};
  // The rating decides whether there is feedback. The summary has one and so keeps its feedback,
  // with the empty reason absent. The action items have only a reason, and their feedback is left
  // out altogether.
  insights.summary = {"All well", {.rating = "up"}};
  insights.action_items = {{"Call back"}, {.reason = "without a rating"}};

  const InsightsData result = from_cloud(insights);
  EXPECT_THAT(result.start_time, Optional(std::string("10:00")));
  EXPECT_EQ(result.end_time, std::nullopt);
  ASSERT_TRUE(result.summary && result.summary->feedback);
  EXPECT_EQ(result.summary->feedback->reason, std::nullopt);
  ASSERT_TRUE(result.action_items);
  EXPECT_THAT(result.action_items->items, ElementsAre("Call back"));
  EXPECT_FALSE(result.action_items->feedback);
  // Sections that were never filled are present all the same; only the texts and the feedback
  // inside them can be absent.
  EXPECT_TRUE(result.discussion_points && result.alerts && result.additional_comments);

  // A successful answer brings its insights along. The failed one, whose insights are left at
  // their defaults, has none.
  EXPECT_TRUE(from_cloud(xlink::CallInsightsEventData{{true}, "c1", insights}).insights);
  EXPECT_FALSE(from_cloud(xlink::CallInsightsEventData{{false}, "c1"}).insights);
}

// There is no flag for an update on the bridge side of this test: a version that isn't empty makes
// one available. The end time moves from the nested download preferences to the top level.
TEST(Conversions, UpdateIsAvailableWhenItHasAVersion) {
  const AutoUpdateEventData update =
      from_cloud(xlink::AutoUpdateEventData{.version = "3", .download_preferences = {.end_time = "05:00"}});
  EXPECT_TRUE(update.is_update_available);
  EXPECT_EQ(update.end_time, "05:00");
  EXPECT_FALSE(from_cloud(xlink::AutoUpdateEventData()).is_update_available);
}

TEST(Conversions, PreferenceKeepsTheTypeOfItsValue) {
  // The generic parameter keeps the type of each argument, which is what value_type is derived
  // from. Hence std::string("on") below: a bare literal would arrive as a const char pointer.
  const auto converted = [](auto value) { return to_cloud(PreferenceUpdate{"key", value, "why", "User"}); };
  EXPECT_EQ(converted(true).value_type, 0);
  EXPECT_TRUE(converted(true).bool_value);
  EXPECT_EQ(converted(7).value_type, 1);
  EXPECT_EQ(converted(7).int_value, 7);
  EXPECT_EQ(converted(std::string("on")).value_type, 2);
  EXPECT_EQ(converted(std::string("on")).string_value, "on");
  const auto enrolment = converted(SpeakerEnrollmentConfig{"today", "AAAA", "1.0"});
  // The number tells the cloud half which field to read: 0 bool_value, 1 int_value, 2
  // string_value, 3 speaker_enrollment_config.
  EXPECT_EQ(enrolment.value_type, 3);
  EXPECT_EQ(enrolment.speaker_enrollment_config.speaker_embedding, "AAAA");
  EXPECT_EQ(enrolment.preference_key, "key");
  EXPECT_EQ(enrolment.updated_by, "User");
}

}  // namespace
}  // namespace talvo::cloud_interop
