// The stored form of events. Rows of other versions of the SDK have it too, so the texts stand here in full.
#include "telemetry/events/event.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

using testing::HasSubstr;

const std::string kCommon =
    R"("AppVersion":"2.0.1","AppEnvironment":"uat","AppGeneration":"G","MachineName":"M",)"
    R"("AgentTeamId":"T","AgentWorkspaceKey":"W","ProductType":"any")";

std::string stored(std::string_view kind, std::string_view record) {
  return fmt::format(R"({{"{}":{{{}}}}})", kind, record);
}

std::string audio_session(std::string_view enabled) {
  return kCommon +
         fmt::format(R"(,"ProcessName":"a","State":"Expired","ModelVersion":"b","ModelSpecialization":"c",)"
                     R"("IsTalvoEnabled":{},"IsInputDeviceMuted":"False","HeadsetInUse":"d",)"
                     R"("ModelType":"NC","DefaultMicrophoneInSystemSounds":"e")",
                     enabled);
}

TEST(TelemetryEvent, ReadsAndWritesEachKind) {
  const std::string enabled =
      kCommon + R"(,"Context":"None","Reason":"a","Specialization":"b","ModelType":"AT")";
  const std::string disabled =
      kCommon + R"(,"Context":"Cache","Reason":"a","AgentReason":"b","ModelType":"AT")";
  const std::pair<std::string, std::string> kinds[] = {
      {"ApplicationStart",
       kCommon +
           R"(,"Username":"a","DeviceID":"b","UserDomainName":"c","OperatingSystem":"d","OSVersion":"e",)"
           R"("ProcessorBrand":"f","CPUModel":"g","AvailableMemory":"h","ModelType":"Unknown")"},
      {"ApplicationExit", kCommon + R"(,"TerminateReason":"","ModelType":"NC")"},
      {"AgentLogin",
       kCommon + R"(,"TalvoId":"a","LoginId":"b","OperatingSystem":"c","OSVersion":"d","ModelVersion":"e",)"
                 R"("ModelFileName":"f","ModelSpecialization":"g","Username":"h","UserDomainName":"i",)"
                 R"("AutoLogin":"j","Auth0UserId":"k","InstallerId":"l","ModelType":"AT","CPUModel":"m")"},
      {"AgentLogout", kCommon + R"(,"WorkspaceKey":"a","LoginId":"b","Reason":"c","ModelType":"AT")"},
      {"TalvoEnabled", enabled},
      {"TalvoEnabledIncoming", enabled},
      {"TalvoDisabled", disabled},
      {"TalvoDisabledIncoming", disabled},
      {"AudioSessionStateChanged", audio_session(R"("True")")},
      {"VoicePersonalisation", kCommon + R"(,"Action":"a","Type":"b","Reason":"c","UsedMic":"d",)"
                                         R"("PersonalisationModelVersion":"e","ModelType":"any")"},
      {"ScreenLock", kCommon + R"(,"ModelType":"AT")"},
      {"ScreenUnlock", kCommon + R"(,"ModelType":"AT")"},
      {"FrameDropsDetected",
       kCommon +
           R"(,"DurationMinutes":12.0,"TotalFrameDrops":18446744073709551615,"TotalFrameDropsIncomingFlow":2,)"
           R"("SystemCpuP10":0.1,"SystemCpuP50":0.2,"SystemCpuP90":0.3,"SystemCpuP99":0.4,)"
           R"("ProcessCpuP10":0.5,"ProcessCpuP50":0.6,"ProcessCpuP90":0.7,"ProcessCpuP99":0.8,)"
           R"("ProcessMemoryMB":0.9,"SystemCpuAvailable":true,"ProcessCpuAvailable":false,)"
           R"("SystemMemoryAvailable":true,"ProcessMemoryAvailable":false,"ModelType":"AT")"},
      {"Custom", R"("name":"a","properties":{"b":"c"})"},
      {"TranscriptPublish", R"("callId":"a","groupId":"b","transcriptState":"Completed","utterances":)"
                            R"([{"speaker":"c","text":"d","startTime":"e","endTime":"f","sequenceId":-1}])"},
      {"Raw", R"("event_type":"RawUsageEvent","json_data":"{\"a\": 1}")"},
  };
  for (const auto& [kind, record] : kinds) {
    const auto event = json::read<TelemetryEvent>(stored(kind, record));
    ASSERT_TRUE(event) << kind << ": " << event.error().text;
    EXPECT_EQ(json::write(*event), stored(kind, record));
    EXPECT_EQ(event->body(), kind == "Raw" ? R"({"a": 1})" : "{" + record + "}");
    EXPECT_THAT(json::debug(*event), testing::StartsWith(fmt::format("{0}({0}Event {{", kind)));
  }
}

TEST(TelemetryEvent, RefusesWhatItCannotHaveWritten) {
  const std::pair<std::string, std::string> cases[] = {
      {R"("ScreenLock")", "invalid type"},
      {"{}", "one key"},
      {R"({"Custom":{"name":"","properties":{}},"Raw":{}})", "one key"},
      {stored("screenLock", kCommon), "unknown variant"},
      {stored("ScreenLock", kCommon), "missing field `ModelType`"},
      {stored("ScreenLock", R"("ModelType":"AT")"), "missing field `AppVersion`"},
      {stored("ScreenLock", kCommon + R"(,"ModelType":"nc")"), "unknown variant"},
      {stored("AudioSessionStateChanged", audio_session(R"("yes")")), "Invalid boolean string: yes"},
      {stored("AudioSessionStateChanged", audio_session("true")), "invalid type"},
  };
  for (const auto& [text, error] : cases) {
    const auto event = json::read<TelemetryEvent>(text);
    ASSERT_FALSE(event) << text;
    EXPECT_THAT(event.error().text, HasSubstr(error));
  }
}

TEST(TelemetryEvent, ShowsTheLogOnlyHowMuchWasSaid) {
  EXPECT_EQ(
      json::debug(TelemetryEvent(TranscriptPublishEvent{.call_id = "c", .utterances = {{.text = "hi"}, {}}})),
      R"(TranscriptPublish(TranscriptPublishEvent { call_id: "c", group_id: "", )"
      R"(transcript_state: InProgress, utterances: <2 utterances> }))");
}

}  // namespace
}  // namespace talvo_sdk::telemetry
