// What groups may leave out of their entitlements, what is refused, and what the host is told.
#include "user/v3/records/entitlements.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "loopback/demo_account.h"
#include "user/v3/records/test_reading.h"

namespace talvo_sdk::user::v3 {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Nothing but what every group has, and one member more.
json::Any settings_with(const char* key = "other", const json::Any& value = "skipped") {
  json::Any settings = loopback::DemoAccount().settings;
  settings.erase("ncConfiguration");
  settings[key] = value;
  return settings;
}

types::structs::Settings told(const char* key, const json::Any& value) {
  return json::from_any<GroupSettings>(settings_with(key, value)).value().to_settings();
}

TEST(GroupSettings, HaveDefaults) {
  const auto settings = json::from_any<GroupSettings>(settings_with());
  ASSERT_TRUE(settings) << settings.error().text;
  EXPECT_TRUE(settings->is_hear_your_voice_enabled);
  EXPECT_FALSE(settings->is_feedback_submission_enabled);
  EXPECT_FALSE(settings->widget_configuration.is_widget_enabled);
  EXPECT_FALSE(settings->at_configuration);
  EXPECT_EQ(settings->counters_frequency_in_seconds, 0);
}

TEST(GroupSettings, AreReadStrictly) {
  const std::string failure = "invalid type";
  const struct {
    const char* key;
    json::Any value;
    std::string expected;
  } cases[] = {
      {"hbFrequencyInSeconds", 0, "hb_frequency_in_seconds: 0,"},
      {"hbFrequencyInSeconds", -1, failure},
      {"hbFrequencyInSeconds", 30.5, failure},
      {"hbFrequencyInSeconds", nullptr, failure},
      {"countersFrequencyInSeconds", nullptr, "counters_frequency_in_seconds: 0,"},
      {"modelsRetentionLimit", 4294967295, "models_retention_limit: 4294967295,"},
      {"modelsRetentionLimit", 4294967296, failure},
      {"isHearYourVoiceEnabled", nullptr, failure},
      {"atConfiguration", nullptr, "at_configuration: None"},
      {"atConfiguration",
       {{"atMode", "Inbound"}},
       "unknown variant `Inbound`, expected one of `bi-directional`"},
      {"ncConfiguration", {{"ncMode", "outbound"}}, "nc_mode: Outbound"},
      {"ncConfiguration", json::Any::object(), "missing field `ncMode`"},
      {"ncConfiguration", {{"ncMode", "inbound"}, {"performanceTier", "fast"}}, "unknown variant `fast`"},
      {"endpointAuthenticationMode", "uak", "unknown variant `uak`"},
  };
  for (const auto& [key, value, expected] : cases) {
    EXPECT_THAT(read_record<GroupSettings>(settings_with(key, value)), HasSubstr(expected)) << key << value;
  }
}

TEST(GroupSettings, MayBeAnArrayWithoutTheNewestMembers) {
  const std::string object = json::write(json::from_any<GroupSettings>(settings_with()).value());
  const auto members = nlohmann::ordered_json::parse(object);
  auto array = json::Any::array();
  for (const auto& [key, value] : members.items()) {
    array.emplace_back(value);
    if (key == "lastUpdatedAt") break;
  }
  EXPECT_EQ(read_record<GroupSettings>(array), read_text<GroupSettings>(object));
  array.erase(array.size() - 1);
  EXPECT_THAT(read_record<GroupSettings>(array), StartsWith("invalid length 26"));
}

TEST(GroupSettings, TellTheHostWhatEachProductMayDo) {
  const auto nothing = told("other", 0);
  EXPECT_TRUE(nothing.is_outgoing_at_synthesis_ability_enabled);
  EXPECT_FALSE(nothing.is_incoming_at_synthesis_ability_enabled);
  EXPECT_FALSE(nothing.is_incoming_nc_synthesis_ability_enabled);
  EXPECT_TRUE(nothing.is_incoming_se_synthesis_ability_enabled);
  EXPECT_EQ(nothing.at_outbound_parameters, "at_vi_auto");
  EXPECT_EQ(nothing.se_inbound_parameters, "se_st_vad_with_rt");
  EXPECT_FALSE(nothing.at_remote_inferencing_config_set);
  EXPECT_FALSE(nothing.outbound_requested_synthesis_state);

  const struct {
    json::Any configuration;
    bool outgoing, incoming;
  } accent_cases[] = {
      {{{"atMode", "bi-directional"}}, true, true},
      {{{"atMode", "inbound"}}, false, true},
      {{{"atMode", "outbound"}}, true, false},
      {json::Any::object(), true, false},
  };
  for (const auto& [configuration, outgoing, incoming] : accent_cases) {
    const auto settings = told("atConfiguration", configuration);
    EXPECT_EQ(settings.is_outgoing_at_synthesis_ability_enabled, outgoing) << configuration;
    EXPECT_EQ(settings.is_incoming_at_synthesis_ability_enabled, incoming) << configuration;
  }
  EXPECT_TRUE(told("ncConfiguration", {{"ncMode", "inbound"}}).is_incoming_nc_synthesis_ability_enabled);

  const auto enhancement = told("seConfiguration", {{"seMode", "outbound"},
                                                    {"outboundModelParameters", ""},
                                                    {"remoteInferencingConfig", json::Any::object()}});
  EXPECT_FALSE(enhancement.is_incoming_se_synthesis_ability_enabled);
  EXPECT_EQ(enhancement.se_outbound_parameters, "");
  EXPECT_TRUE(enhancement.se_remote_inferencing_config_set);
  EXPECT_EQ(enhancement.se_remote_inferencing_sip_endpoint, "");
  EXPECT_EQ(told("atConfiguration", {{"remoteInferencingConfig", {{"sipEndpoint", "sip:a"}}}})
                .at_remote_inferencing_sip_endpoint,
            "sip:a");

  EXPECT_EQ(told("lastUpdatedAt", "2024-03-01T10:15:00.750+02:00").settings_last_updated_at,
            "2024-03-01T08:15:00Z");
}

TEST(GroupFeatures, CollectWhatNoProductHas) {
  const std::string begin = R"({"lastUpdatedAt":"2025-01-01T00:00:00Z","accent_translation":null,)";
  const std::string none = "sdk_features: []";
  const struct {
    std::string rest, expected;
  } cases[] = {
      {R"("zeta":{"metadata":{"mlModelKey":"k"}},"beta":{"metadata":null},"Zeta":[{"languageCode":"en"}]})",
       R"(sdk_features: [SdkFeature { feature_key: "Zeta", ml_model_key: "", language_code: "en" }, )"
       R"(SdkFeature { feature_key: "zeta", ml_model_key: "k", language_code: "" }])"},
      {R"("accentTranslation":{},"a":[],"b":{"metadata":{}}})", none},
      {R"("a":{"metadata":{"mlModelKey":"k"}},"a":{}})", none},
      {R"("a":1,"a":{}})", "invalid type: integer"},
      {R"("a":null})", "invalid type: null"},
      {R"("speech_enhancement":null,"speech_enhancement":null})", "duplicate field `speech_enhancement`"},
      {R"("speech_enhancement":{}})", "missing field `metadata`"},
      {R"("speech_enhancement":{"metadata":{}}})", "speech_enhancement: Some(SpeechEnhancement {"},
  };
  for (const auto& [rest, expected] : cases) {
    EXPECT_THAT(read_text<GroupFeatures>(begin + rest), HasSubstr(expected)) << rest;
  }
  EXPECT_THAT(read_text<GroupFeatures>("{\"a\":1}"), StartsWith("missing field `lastUpdatedAt`"));
  EXPECT_THAT(read_text<GroupFeatures>("[null,null,null,null,null,\"2025-01-01T00:00:00Z\"]"),
              StartsWith("invalid type: array"));
}

}  // namespace
}  // namespace talvo_sdk::user::v3
