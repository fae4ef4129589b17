// What may be missing from an endpoint's records, and what the host and the log are told.
#include "user/v3/records/endpoint.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "loopback/demo_account.h"
#include "user/v3/records/test_reading.h"

namespace talvo_sdk::user::v3 {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

json::Any with(json::Any record, const char* key, const json::Any& value) {
  record[key] = value;
  return record;
}

TEST(EndpointDetails, AreReadStrictlyAndShownWithoutTheAddress) {
  const json::Any details = loopback::DemoAccount().details;
  EXPECT_THAT(read_record<EndpointDetails>(details),
              AllOf(HasSubstr("email: ***,"), HasSubstr("onboarding_pending: false"), Not(HasSubstr("@"))));
  EXPECT_THAT(read_record<EndpointDetails>(with(details, "metadata", {{"onboardingPending", true}})),
              HasSubstr("onboarding_pending: true"));
  EXPECT_THAT(read_record<EndpointDetails>(with(details, "metadata", {{"onboardingPending", nullptr}})),
              StartsWith("invalid type: null"));
  EXPECT_THAT(read_record<EndpointDetails>(with(details, "status", "Activated")),
              StartsWith("unknown variant `Activated`"));
  EXPECT_THAT(read_record<EndpointDetails>(without(details, "lastUpdatedAt")),
              StartsWith("missing field `lastUpdatedAt`"));
  EXPECT_THAT(
      read_record<EndpointDetailsResponse>({{"success", true}, {"statusCode", -1}, {"data", details}}),
      StartsWith("invalid type"));
}

TEST(EndpointPreferences, NeedAllButTheNewerSwitches) {
  const json::Any preferences = without(loopback::DemoAccount().preferences, "isInboundLtSynthEnabled");
  EXPECT_THAT(read_record<EndpointPreferences>(preferences),
              AllOf(HasSubstr("is_inbound_at_synth_enabled: false"),
                    HasSubstr("is_inbound_lt_synth_enabled: false, voice: Unknown, last_active_tab: Noise")));
  EXPECT_THAT(read_record<EndpointPreferences>(with(preferences, "isInboundAtSynthEnabled", nullptr)),
              StartsWith("invalid type: null"));
  for (const char* key : {"isInboundNcSynthEnabled", "lastActiveTab", "appGuidePending"}) {
    EXPECT_THAT(read_record<EndpointPreferences>(without(preferences, key)), StartsWith("missing field"))
        << key;
  }
}

TEST(EndpointPreferences, NameAVoice) {
  const struct {
    const char *text, *expected;
  } cases[] = {
      {"null", "Unknown"},
      {R"("")", "Unknown"},
      {R"("unknown")", "Unknown"},
      {R"("feminine")", "Feminine"},
      {R"("masculine")", "Masculine"},
      {"1", "invalid type: integer"},
      {R"("Feminine")", "unknown variant `Feminine`, expected one of `feminine`, `masculine`, `unknown`"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_THAT(read_text<VoiceTypeV3>(text), StartsWith(expected)) << text;
  }
}

TEST(EndpointPreferences, TellTheHostWhetherAVoiceIsEnrolled) {
  json::Any preferences = loopback::DemoAccount().preferences;
  preferences["voice"] = "masculine";
  preferences["isLtSynthEnabled"] = true;
  const auto told = [&preferences] {
    return json::from_any<EndpointPreferences>(preferences)->to_preferences();
  };

  EXPECT_EQ(told().voice, types::enums::VoiceType::Masculine);
  EXPECT_EQ(told().last_active_tab, types::enums::ModelType::NoiseCancellation);
  EXPECT_TRUE(told().is_nc_synthesis_enabled);
  EXPECT_FALSE(told().is_at_synthesis_enabled);
  EXPECT_FALSE(told().speaker_enrollment);

  preferences["speakerEnrollmentConfig"] = json::Any::object();
  EXPECT_FALSE(told().is_speaker_voice_personalized);
  EXPECT_TRUE(told().speaker_enrollment);

  preferences["speakerEnrollmentConfig"]["speakerEmbedding"] = "SECRET";
  EXPECT_TRUE(told().is_speaker_voice_personalized);
  EXPECT_THAT(read_record<EndpointPreferences>(preferences),
              AllOf(HasSubstr("speaker_embedding: <6 bytes>"), Not(HasSubstr("SECRET"))));
}

}  // namespace
}  // namespace talvo_sdk::user::v3
