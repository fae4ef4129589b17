// From the JSON of the engine half to the event on the server: the router, and the service's operations behind it.
#include "telemetry/routing/router.h"

#include <limits>

#include "telemetry/service/test_fixture.h"
#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace testing;
using Type = types::enums::TelemetryEventType;

constexpr auto kUat = types::enums::Environment::UserAcceptanceTesting;

struct Router : Producer, Test {
  Router() { service.set_config_directory(directory.path()); }

  std::string route(Type type, const std::string& data) {
    return error_of(route_telemetry_event(service, kUat, type, R"({"name":"ignored","data":)" + data + "}"));
  }

  // Routes the data and expects an event of that name with these among its properties.
  void expect(Type type, const std::string& data, const std::string& name, const std::string& properties) {
    SCOPED_TRACE(data);
    ASSERT_EQ(route(type, data), "");
    if (service.is_preflight()) {
      ASSERT_TRUE(service.promote_preflight(config.url, kUat, {}));
    }
    expect_last(name, properties);
  }

  void expect_last(const std::string& name, const std::string& properties) {
    json::Any event = json::Any::parse(delivered().back())["data"]["baseData"];
    EXPECT_EQ(event["name"], name);
    const json::Any expected = json::Any::parse(properties);
    for (const auto& [key, value] : expected.items()) EXPECT_EQ(event["properties"][key], value) << key;
  }
};

TEST_F(Router, CollectsEventsUntilTheServiceIsPromoted) {
  ASSERT_EQ(route(Type::ScreenLockEvent, "null"), "");
  EXPECT_THAT(delivered(), IsEmpty());
  EXPECT_THAT(rows("appinsights_preflight"), ElementsAre("Pending 0"));

  ASSERT_TRUE(service.promote_preflight(config.url, kUat, "K"));
  EXPECT_THAT(delivered("POST /v2/track"), ElementsAre(AllOf(StartsWith(R"({"iKey":"K","name":"AppEvents",)"),
                                                             EndsWith(R"("ver":2}}})"))));
  expect_last("ScreenLockEvent", R"({"AppEnvironment":"uat","AppVersion":"2.0.1","MachineName":"HOST"})");
  EXPECT_EQ(database()->table_exists("appinsights_preflight"), false);
}

TEST_F(Router, StoresNothingThatItCannotRead) {
  EXPECT_THAT(error_of(route_telemetry_event(service, kUat, Type::ScreenLockEvent, "{")),
              StartsWith("Serialization error: Failed to parse JSON: "));
  EXPECT_THAT(error_of(route_telemetry_event(service, kUat, Type::ScreenLockEvent, R"(["data"])")),
              EndsWith("Missing 'data' field in JSON"));
  EXPECT_FALSE(service.is_initialized());

  const std::tuple<Type, std::string, std::string> cases[] = {
      {Type::CallTrackEvent, "{}", "Event type not supported"},
      {Type::ApplicationStart, "7", "Missing 'username' field"},
      {Type::ApplicationStart, R"({"username":"a","deviceId":1})", "Missing 'deviceId' field"},
      {Type::SynthesisEvent, R"({"enabled":false,"context":"","reason":"","isMic":"true"})",
       "Missing or invalid 'isMic' field"},
      {Type::CustomEvent, R"({"properties":{}})", "Missing 'name' field"},
  };
  for (const auto& [type, data, error] : cases) EXPECT_THAT(route(type, data), EndsWith(error));
  EXPECT_THAT(rows("appinsights_preflight"), IsEmpty());
}

TEST_F(Router, NamesTheAgentFromLoginToLogout) {
  const std::string nobody =
      R"({"AgentTeamId":"","AgentWorkspaceKey":"","ProductType":"Unknown","ModelType":"Unknown"})";
  const std::string switch_on =
      R"({"enabled":true,"context":"User","reason":"","isMic":true,"modelType":"NoiseCancellation"})";
  expect(Type::SynthesisEvent, switch_on, "TalvoEnabledEvent", nobody);

  service.set_model_versions({{"AT", "3.2.1"}, {"NC", "1.0"}});
  expect(Type::AgentLogin, R"({"talvoId":"ann","workspaceKey":"w","teamId":7,"modelType":"at"})",
         "AgentLoginEvent", R"({"LoginId":"ann","AgentTeamId":"","ProductType":"NC","ModelVersion":""})");
  expect(
      Type::AgentLogin,
      R"({"talvoId":"a.b.ann","workspaceKey":"w","teamId":"t","userId":"u","modelType":"AccentTranslation","installerId":"i"})",
      "AgentLoginEvent",
      R"({"TalvoId":"a.b.ann","LoginId":"ann","AgentTeamId":"t","AgentWorkspaceKey":"w","ProductType":"AT",
             "ModelType":"Unknown","ModelVersion":"3.2.1","ModelSpecialization":"IND","AutoLogin":"False",
             "Auth0UserId":"u","InstallerId":"i"})");
  expect(Type::ScreenUnlockEvent, "{}", "ScreenUnlockEvent", R"({"AgentTeamId":"t","ModelType":"AT"})");
  expect(Type::SynthesisEvent, switch_on, "TalvoEnabledEvent", R"({"ProductType":"AT","ModelType":"NC"})");
  expect(
      Type::VoicePersonalisationEvent,
      R"({"action":"a","eventType":"b","reason":"c","usedMic":"d","modelVersion":"e"})",
      "VoicePersonalisationEvent",
      R"({"Action":"a","Type":"b","Reason":"c","UsedMic":"d","PersonalisationModelVersion":"e","ModelType":"AT"})");
  expect(Type::AgentLogout, R"({"workspace_key":"v","reason":"r"})", "AgentLogoutEvent",
         R"({"WorkspaceKey":"v","LoginId":"ann","Reason":"r","ModelType":"NC"})");
  expect(Type::ScreenLockEvent, "{}", "ScreenLockEvent", nobody);
}

TEST_F(Router, TellsWhoSwitchedTheVoiceAndInWhichDirection) {
  const std::string cases[][3] = {
      {R"("enabled":true,"isMic":false,"context":"Cache")", "TalvoEnabledIncomingEvent",
       R"({"Context":"Cache","Reason":"r","Specialization":"IND"})"},
      {R"("enabled":false,"isMic":true,"context":"Admin","agentReason":"own")", "TalvoDisabledEvent",
       R"({"Context":"Admin","Reason":"r","AgentReason":"own"})"},
      {R"("enabled":false,"isMic":false,"context":"Admin","agentReason":"own")", "TalvoDisabledIncomingEvent",
       R"({"AgentReason":"Disabled by Admin"})"},
      {R"("enabled":false,"isMic":true,"context":"admin")", "TalvoDisabledEvent",
       R"({"Context":"None","AgentReason":"Disabled by User"})"},
  };
  for (const auto& [data, name, properties] : cases) {
    expect(Type::SynthesisEvent, R"({"reason":"r",)" + data + "}", name, properties);
  }
}

TEST_F(Router, TakesValuesOfTheRightKindAndDefaultsForTheRest) {
  expect(Type::ApplicationStart, R"({"username":"a","deviceId":"b"})", "ApplicationStartEvent",
         R"({"Username":"a","DeviceID":"b","UserDomainName":"NA","AvailableMemory":"0"})");
  expect(Type::ApplicationExit, R"({"terminate_reason":"a"})", "ApplicationExitEvent",
         R"({"TerminateReason":"a"})");
  expect(Type::AudioSessionChanged,
         R"({"process_name":"a","state":"Active","is_talvo_enabled":"True","is_input_device_muted":true,
             "headset_in_use":"b","default_microphone":"c","model_version":"d","model_type":"NC"})",
         "AudioSessionStateChangedEvent",
         R"({"ProcessName":"a","State":"Active","IsTalvoEnabled":"False","IsInputDeviceMuted":"True",
             "HeadsetInUse":"b","DefaultMicrophoneInSystemSounds":"c","ModelVersion":"d","ModelType":"NC"})");
  expect(Type::AudioSessionChanged,
         R"({"process_name":"","state":"active","model_type":"AccentTranslation"})",
         "AudioSessionStateChangedEvent", R"({"State":"Expired","ModelType":"Unknown"})");
  expect(Type::CustomEvent, R"({"name":"Ping","properties":{"a":"x","b":3,"AppVersion":"own"}})", "Ping",
         R"({"a":"x","b":"","AppVersion":"own","AppEnvironment":"uat"})");
  expect(Type::FrameDropsDetected,
         R"({"durationMinutes":15,"totalFrameDrops":15,"totalFrameDropsIncomingFlow":15.0,"systemCpuP10":1,
             "systemCpuP50":2,"systemCpuP90":3,"systemCpuP99":4,"processCpuP10":5,"processCpuP50":6,
             "processCpuP90":7,"processCpuP99":8,"processMemoryMB":9.5,"processCpuAvailable":false})",
         "FrameDropsDetectedEvent",
         R"({"DurationMinutes":15,"TotalFrameDrops":15,"TotalFrameDropsIncomingFlow":0,"SystemCpuP10":1,
             "SystemCpuP50":2,"SystemCpuP90":3,"SystemCpuP99":4,"ProcessCpuP10":5,"ProcessCpuP50":6,
             "ProcessCpuP90":7,"ProcessCpuP99":8,"ProcessMemoryMB":9.5,"ProcessCpuAvailable":false,
             "SystemCpuAvailable":true})");

  ASSERT_TRUE(service.frame_drops_detected(
      {.total_frame_drops = 4, .process_cpu_p50 = std::numeric_limits<double>::quiet_NaN()}));
  expect_last("FrameDropsDetectedEvent", R"({"TotalFrameDrops":4,"ProcessCpuP50":0})");
}

}  // namespace
}  // namespace talvo_sdk::telemetry
