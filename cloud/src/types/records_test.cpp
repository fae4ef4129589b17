// The JSON that services and stored records rely on, and what debug texts leave out.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "types/calls.h"
#include "types/events.h"
#include "types/model_file_name.h"
#include "types/requests.h"
#include "utils/json/json.h"

namespace talvo_sdk::types::structs {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// What was read, written as JSON again, or the error.
template <typename T>
std::string reread(std::string_view text) {
  const auto record = json::read<T>(text);
  return record ? json::write(*record) : record.error().text;
}

// The default-constructed argument serves only to pick the json_names overload, which is found
// through the namespace of the enumeration.
template <typename Enum>
std::vector<std::string> texts_in_order() {
  std::vector<std::string> texts;
  for (const json::EnumName& name : json_names(Enum())) {
    // The entry at position n must carry the number n, so a gap, a swap or a duplicate in a table
    // shows up here.
    EXPECT_EQ(name.value, static_cast<int>(texts.size())) << name.name;
    texts.emplace_back(name.text);
  }
  return texts;
}

TEST(Enums, KeepTheirNumbersAndTexts) {
  using Texts = std::vector<std::string>;
  EXPECT_EQ(texts_in_order<enums::ModelType>(),
            (Texts{"NC", "AT", "SE", "LT", "STT", "PII", "EOC", "Unknown"}));
  EXPECT_EQ(texts_in_order<enums::AuthenticationMechanism>(),
            (Texts{"UAK", "AA", "SSO", "Email", "Google", "API", "Unknown"}));
  EXPECT_EQ(texts_in_order<enums::Environment>(), (Texts{"dev", "staging", "uat", "prod"}));
  // For the two long enumerations only the last entry is pinned. A name inserted before it moves
  // it and fails the test; at() throws if the table has become shorter.
  EXPECT_EQ(texts_in_order<enums::TelemetryEventType>().at(16), "RawUsageEvent");
  EXPECT_EQ(texts_in_order<enums::SdkErrorKind>().at(22), "UnknownFailure");
}

TEST(Enums, ReadsVoicesFromNumbers) {
  EXPECT_EQ(reread<enums::VoiceType>("1"), "1");
  // Out of range turns into 2, the number of Unknown, and is no error.
  EXPECT_EQ(reread<enums::VoiceType>("-1"), "2");
  // A number in quotes is refused, even though other enumerations are texts.
  EXPECT_THAT(reread<enums::VoiceType>("\"1\""), StartsWith("invalid type"));
}

TEST(ModelInfoJson, KeepsEveryField) {
  // No field has its default or is missing here, and the keys stand in the order of
  // ModelInfo::fields, so the text must come back character for character.
  const std::string full =
      R"({"model_type":"AT","is_outbound":true,"is_download_required":false,"model_version":"2.1",)"
      R"("download_url":"https://h/f","destination_path":"/m/f","expected_sha256":"cw==","source_accent":"IND",)"
      R"("target_accent":"US","model_retentions_limit":3,"ml_model_key":"k","is_dynamic":false})";
  EXPECT_EQ(reread<ModelInfo>(full), full);

  // Holds just the required fields. The closing brace is left off so that a case can append more.
  const std::string least = R"({"model_type":"NC","is_outbound":false,"is_download_required":true,)"
                            R"("model_version":"1","model_retentions_limit":1)";
  EXPECT_EQ(reread<ModelInfo>(least + "}"),
            R"({"model_type":"NC","is_outbound":false,"is_download_required":true,"model_version":"1",)"
            R"("download_url":null,"destination_path":null,"expected_sha256":null,"source_accent":null,)"
            R"("target_accent":null,"model_retentions_limit":1,"is_dynamic":true})");
  // Missing and null differ for is_dynamic: the former gives true, the latter an error.
  EXPECT_THAT(reread<ModelInfo>(least + R"(,"is_dynamic":null})"), StartsWith("invalid type"));

  ModelInfo unreadable;
  // The byte FF occurs in no UTF-8 text, so the path can't become a JSON string and try_write
  // reports an error.
  unreadable.destination_path = "/m/\xFF";
  EXPECT_EQ(json::try_write(unreadable).error().text, "path contains invalid UTF-8 characters");
}

TEST(ModelInfo, FindsTheVersionToShow) {
  using enum enums::ModelType;
  // The version "9" is a marker: getting it back means that the file name was not used. That
  // happens with a source accent lacking its target, a version of one number, and an extra ending
  // after ".hdf5". The rows with an empty path test the prefixes, among them an outbound name on
  // an inbound model, which isn't cut.
  const struct {
    enums::ModelType type;
    bool outbound;
    std::string_view path, version, expected;
  } cases[] = {
      {AccentTranslation, true, "/m/AT2.1.4Q.LATAM.US.OV.hdf5", "9", "2.1.4"},
      {NoiseCancellation, false, "/m/IB-NC3.0.ONNX.hdf5", "9", "3.0"},
      {SpeechEnhancement, false, "SE-ST-RT1.2.ONNX.hdf5", "9", "1.2"},
      // Names of other files tell nothing.
      {AccentTranslation, true, "/m/AT2.1.LATAM.OV.hdf5", "9", "9"},
      {AccentTranslation, true, "/m/AT2.OV.hdf5", "9", "9"},
      {AccentTranslation, true, "/m/AT2.1.OV.hdf5.part", "9", "9"},
      {NoiseCancellation, true, "", "nc_outbound_2.1.0Q", "2.1.0"},
      {NoiseCancellation, false, "", "nc_outbound_2.1.0Q", "nc_outbound_2.1.0Q"},
      {SpeechEnhancement, true, "", "se_inbound_st_rt_1.0", "1.0"},
      {SpeechEnhancement, true, "", "se_1.0", "1.0"},
      {LanguageTranslation, true, "", "lt_1.0b", "lt_1.0b"},
  };
  for (const auto& [type, outbound, path, version, expected] : cases) {
    ModelInfo model{.model_type = type, .is_outbound = outbound, .model_version = std::string(version)};
    // An empty path leaves destination_path unset, so the version has to come from model_version.
    if (!path.empty()) model.destination_path = path;
    EXPECT_EQ(model.extract_version_from_path(), expected) << path << version;
  }
}

TEST(SettingsJson, FillsInWhatGroupsHaveNotSet) {
  // All the keys that this record is given, again without the closing brace; the expected text
  // adds the defaults behind them.
  const std::string translation =
      R"({"ltAvailableLanguages":[{"code":"en-US","name":"English","isBeta":false}],"ltIgnoredWordsGlossary":["Talvo"],)"
      R"("ltInboundDefaultSourceLanguage":"a","ltInboundDefaultTargetLanguage":"b",)"
      R"("ltInboundTranscriptionConfig":{"displaySourceLanguage":true,"displayTargetLanguage":false},)"
      R"("ltDefaultSourceLanguage":"c","ltDefaultTargetLanguage":"d",)"
      R"("ltTranscriptionConfig":{"displaySourceLanguage":false,"displayTargetLanguage":true})";
  EXPECT_EQ(reread<LtConfiguration>(translation + "}"),
            translation + R"(,"isLtDataSharingEnabled":false,"sipEndpoint":"","ltAudioCrossfadeConfig":null,)"
                          R"("ltDisplayTranslationLatency":false,"hideOutputTextBoundary":true,)"
                          R"("disableAgentTts":false})");
  // A negative time passes through unchanged, the whole number 1 is written as 1.0 for a
  // fractional field, and the missing ducking level becomes 0.2.
  EXPECT_EQ(reread<LtAudioCrossfadeConfig>(R"({"isEnabled":true,"crossfadeInMs":-5,"crossfadeOutMs":250,)"
                                           R"("crossfadeActivityThreshold":1,"crossfadeLowGain":0.5})"),
            R"({"isEnabled":true,"crossfadeInMs":-5,"crossfadeOutMs":250,)"
            R"("crossfadeActivityThreshold":1.0,"crossfadeLowGain":0.5,"crossfadeDuckingLevel":0.2})");
  // A model version that is missing and one that is null end alike, as null; switches not
  // mentioned become false.
  EXPECT_EQ(
      reread<QsiConfiguration>(R"({"qsiFraudAlerts":true,"sttModelVersion":"1","eocModelVersion":null})"),
      R"({"qsiActionItems":false,"qsiDiscussionPoints":false,"qsiFraudAlerts":true,)"
      R"("qsiFreeTextNotes":false,"sttModelVersion":"1","piiModelVersion":null,"eocModelVersion":null,)"
      R"("inboundModelParameters":null,"outboundModelParameters":null})");
  // An empty object is a valid mode: it reads as Unknown with an empty idpId, and a mode without
  // metadata gets the same empty idpId.
  EXPECT_EQ(reread<AppConfig>(R"({"defaultAuthenticationModes":[{},{"mode":"SSO","metadata":{"idpId":"i"}}],)"
                              R"("endpointAuthenticationMode":{"mode":"Email"}})"),
            R"({"defaultAuthenticationModes":[{"mode":"Unknown","metadata":{"idpId":""}},)"
            R"({"mode":"SSO","metadata":{"idpId":"i"}}],)"
            R"("endpointAuthenticationMode":{"mode":"Email","metadata":{"idpId":""}}})");
  // Texts are compared with their case. An unrecognised one is an error and doesn't fall back to
  // Unknown, unlike a voice number.
  EXPECT_THAT(reread<AuthConfig>(R"({"mode":"sso"})"), StartsWith("unknown variant `sso`"));
}

TEST(RequestJson, IsWhatTheServicesExpect) {
  // One change for each kind of value, with both an empty and a filled enrolment. The literal "x"
  // must land in the string alternative; as a bool it would be written as true.
  const PreferencePayload changes{{{"a", true, "r", "u"},
                                   {"b", -3, "", ""},
                                   {"c", "x", "", ""},
                                   {"d", std::nullopt, "", ""},
                                   {"e", SpeakerEnrollmentConfig{"t", "e", "v"}, "", ""}}};
  EXPECT_EQ(json::write(changes),
            R"({"preferences":[{"preferenceKey":"a","newValue":true,"reason":"r","updatedBy":"u"},)"
            R"({"preferenceKey":"b","newValue":-3,"reason":"","updatedBy":""},)"
            R"({"preferenceKey":"c","newValue":"x","reason":"","updatedBy":""},)"
            R"({"preferenceKey":"d","newValue":null,"reason":"","updatedBy":""},)"
            R"({"preferenceKey":"e","newValue":{"enabledAt":"t","speakerEmbedding":"e",)"
            R"("speakerEmbeddingModelVersion":"v"},"reason":"","updatedBy":""}]})");

  // Hyphens become underscores in the headcount range alone; the name "A-B" and the industry "i-1"
  // keep theirs.
  EXPECT_EQ(json::write(OnboardingForm{"A-B", "C", "O", "D", "11-50-x", {"i-1"}, {}}),
            R"({"firstName":"A-B","lastName":"C","organizationName":"O","designation":"D",)"
            R"("headcountRange":"11_50_x","industry":["i-1"],"interestedFeatures":[]})");
  EXPECT_EQ(json::write(ModelDownloadEventTelemetryBody{{"ModelDownloadStarted", {"a\"b"}}}),
            R"({"data":{"name":"ModelDownloadStarted","properties":{"FileName":"a\"b"}}})");
  // Going through to_any sorts the keys by name, so endTime precedes startTime although the record
  // is built with the start first. awaitsDrain wasn't given and shows its default.
  EXPECT_EQ(json::write(json::to_any(CallTrackEventData{"c", "s", "e", {"p"}})),
            R"({"awaitsDrain":false,"callId":"c","endTime":"e","processNames":["p"],"startTime":"s"})");
}

// The handler runs as late as the destructor of a host's global SDK.
TEST(ModelFileName, IsStillReadWhileTheProcessExits) {
  // This style starts the test program anew for the child, so the static expression hasn't already
  // been built by an earlier test.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto program = [] {
    // Registered before the first parse on purpose. Exit handlers and static destructors run in
    // reverse order, so an expression with a destructor would be gone by the time this handler
    // reads a name.
    std::atexit([] { _exit(ModelFileName::parse("AT2.1.ONNX.hdf5") ? 0 : 1); });
    // Builds the expression, then exits with 2 or 3. The handler's _exit replaces that code, so 0
    // proves that it ran and could still parse.
    std::exit(ModelFileName::parse("other") ? 3 : 2);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST(DebugTexts, HoldNoSecretAndNoWordOfACall) {
  EXPECT_EQ(json::debug(PortalAuth{"g", "a", "SECRET"}),
            R"(PortalAuth { group_id: "g", agent_id: "a", token: "***REDACTED***" })");
  // The record inherits its fields from SdkResult, yet the text carries its own type name. Without
  // a masked message the plain one appears.
  EXPECT_EQ(json::debug(DeactivationEventData{{false, enums::SdkErrorKind::SessionExpired, "m"}}),
            R"(DeactivationEventData { success: false, error_type: SessionExpired, message: "m" })");

  ModelInfo model;
  model.download_url = "https://host/file?sig=SECRET";
  // The address must still be there up to the query, so a text that dropped the whole field would
  // fail too.
  EXPECT_THAT(json::debug(model), AllOf(HasSubstr(R"(Some("https://host/file"))"), Not(HasSubstr("SECRET"))));

  // The same word goes into the places that hold speech or remarks about it, so one search finds a
  // leak from whichever field it comes.
  const InsightsFeedback feedback{"1", "SPOKEN"};
  InsightsData insights{.call_id = "id"};
  insights.summary = {"SPOKEN", feedback};
  insights.action_items = {{"SPOKEN"}, feedback};
  insights.discussion_points = {{"SPOKEN"}, feedback};
  // emplace creates the list first, as there is none by default.
  insights.alerts.emplace().push_back({"type", "SPOKEN", {}});
  insights.additional_comments = "SPOKEN";
  const CallInsightsEventData event{{.success = true}, "id", insights};
  // A spoken text is shown by its length only: "SPOKEN" appears as <6 bytes>.
  EXPECT_THAT(json::debug(event), AllOf(HasSubstr("content: [<6 bytes>]"), Not(HasSubstr("SPOKEN"))));
  // Finding "agent" shows that the other fields are still printed and the search isn't passing on
  // an empty text.
  EXPECT_THAT(json::debug(TranscriptPublishEventData{"id", "agent", "SPOKEN", "", ""}),
              AllOf(HasSubstr("agent"), Not(HasSubstr("SPOKEN"))));
}

}  // namespace
}  // namespace talvo_sdk::types::structs
