// What the event service hears of a user's session, through the real state manager.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "loopback/token.h"
#include "support/log_of.h"
#include "user/service/test_fixture.h"

namespace talvo_sdk::user {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using enum types::enums::TelemetryEventType;

constexpr std::string_view kStates = "POST /api/v1/events/states";
constexpr std::string_view kUsage = "POST /api/v1/events/sdk/counter";
constexpr std::string_view kTelemetry = "POST /api/v1/events/telemetry";
constexpr std::string_view kCallCounters = "POST /api/v1/events/qsi/counters";
constexpr std::string_view kTranscripts = "POST /api/v1/calls/*/transcripts";

const std::string kCallStart = R"({"data":{"callId":"c1","startTime":"2025-01-01T10:00:00Z"}})";
const std::string kUtterance =
    R"({"call_id":"c1","speaker":"inbound","text":"SPOKEN","start_time":"","end_time":""})";

struct Endpoint : testing::Test, Host {
  void tell(types::enums::TelemetryEventType type, const std::string& text) {
    service.handle_telemetry_event(type, text, kNeverStops);
  }

  void use(int seconds_in_all) {
    tell(RawUsageEvent,
         fmt::format(R"({{"usage":{{"streams":[["s","","","nc",{}000000]]}}}})", seconds_in_all));
  }
};

TEST_F(Endpoint, ReportsFrameDropsAsTexts) {
  ASSERT_TRUE(log_in());
  tell(
      FrameDropsDetected,
      R"({"data":{"durationMinutes":20,"totalFrameDrops":12,"processMemoryMB":512,"systemCpuAvailable":true,)"
      R"("processCpuP10":0.00001,"processCpuP50":1.5e-7,"processCpuP90":1e15,"systemCpuP10":null,)"
      R"("DurationMinutes":9}})");
  EXPECT_THAT(
      delivered(kTelemetry),
      ElementsAre(testing::AllOf(
          HasSubstr(R"("eventName":"FrameDropsDetectedEvent")"), HasSubstr(R"("machineName":"HOST")"),
          EndsWith(
              R"("properties":{"durationMinutes":"20","processCpuAvailable":"","processCpuP10":"0.00001",)"
              R"("processCpuP50":"1.5e-7","processCpuP90":"1000000000000000.0","processCpuP99":"",)"
              R"("processMemoryAvailable":"","processMemoryMb":"512","systemCpuAvailable":"true",)"
              R"("systemCpuP10":"","systemCpuP50":"","systemCpuP90":"","systemCpuP99":"",)"
              R"("systemMemoryAvailable":"","totalFrameDrops":"12","totalFrameDropsIncomingFlow":""}})"))));
}

TEST_F(Endpoint, SendsTelemetryWithTheRenewedTokenAndWithNoneAfterTheLogout) {
  account.renewed_access_token = loopback::token_for("ep-1", 2h);
  account.settings["hbFrequencyInSeconds"] = account.settings["countersFrequencyInSeconds"] = 86400;
  account.serve(server);
  ASSERT_TRUE(log_in());
  clock.advance(58min);
  ASSERT_EQ(service.get_access_token(kNeverStops), account.renewed_access_token);

  loopback::Gate gate;
  server.on(kTelemetry, loopback::Reply{.hold = gate});
  tell(CustomEvent, R"({"name":"First"})");
  tell(CustomEvent, R"({"name":"Second"})");
  EXPECT_EQ(server.wait_for(kTelemetry).header("Authorization"), "Bearer " + account.renewed_access_token);
  ASSERT_TRUE(log_out());
  gate.open();
  EXPECT_EQ(server.wait_for(kTelemetry, 2).header("Authorization"), std::nullopt);
}

TEST_F(Endpoint, FollowsCallsAndTheScreenOnlyForAUser) {
  const auto tell_all = [this] {
    tell(CallTrackEvent, kCallStart);
    service.publish_transcripts(kUtterance, kNeverStops);
    service.publish_transcripts("[]", kNeverStops);
    service.notify_qsi_drain("c1", kNeverStops);
    tell(EndpointStateEvent, R"({"states":{"micEngagedStatus":true}})");
  };
  tell_all();
  use(5);
  EXPECT_THAT(delivered(), IsEmpty());

  ASSERT_TRUE(log_in());
  tell_all();
  EXPECT_THAT(delivered(kTranscripts), ElementsAre(HasSubstr("SPOKEN"), HasSubstr("Completed")));
  EXPECT_THAT(delivered(kStates), ElementsAre(HasSubstr("loggedInStatus"), HasSubstr("callStatus"),
                                              HasSubstr("micEngagedStatus")));

  use(6);
  tell(ScreenLockEvent, "");
  use(8);
  service.handle_screen_lock(true, kNeverStops);
  use(11);
  tell(ScreenUnlockEvent, "");
  clock.advance(60s);
  server.wait_for(kUsage, 3);
  EXPECT_THAT(delivered(kUsage), ElementsAre(EndsWith(R"("duration":1}]})"), EndsWith(R"("duration":2}]})"),
                                             EndsWith(R"("duration":3}]})")));
}

TEST_F(Endpoint, TakesNoCallOverFromALogoutThatIsUnderWay) {
  ASSERT_TRUE(log_in());
  loopback::Gate gate;
  server.on("POST /oauth2/uak/logout", loopback::Reply{.body = "{}", .hold = gate});
  auto logout = std::async(std::launch::async, [this] { return log_out(); });
  server.wait_for("POST /oauth2/uak/logout");
  tell(CallTrackEvent, kCallStart);
  gate.open();
  ASSERT_TRUE(logout.get());

  ASSERT_TRUE(log_in());
  service.handle_shutdown(kNeverStops);
  EXPECT_THAT(delivered(kCallCounters), IsEmpty());
}

TEST_F(Endpoint, IsLoggedOutWithItsCallAndUsageWhenTheSdkEnds) {
  ASSERT_TRUE(log_in());
  tell(CallTrackEvent, kCallStart);
  service.publish_transcripts(kUtterance, kNeverStops);
  use(2);
  runtime.request_stop();
  delivery.begin_end();
  service.handle_shutdown(kNeverStops);

  EXPECT_THAT(delivered(kStates), ElementsAre(HasSubstr(R"("loggedInStatus":true)"), HasSubstr("callStatus"),
                                              HasSubstr(R"("loggedInStatus":false)"),
                                              HasSubstr(R"("callStatus":{"state":false,"callId":"c1"})")));
  EXPECT_THAT(delivered(kUsage), ElementsAre(EndsWith(R"("duration":2}]})")));
  EXPECT_THAT(delivered(kCallCounters), SizeIs(1));
  EXPECT_THAT(delivered(kTranscripts), ElementsAre(HasSubstr("SPOKEN"), HasSubstr("Completed")));
}

TEST_F(Endpoint, TellsNothingOfNobodyWhenTheSdkEnds) {
  ASSERT_TRUE(log_in());
  ASSERT_TRUE(log_out());
  service.handle_shutdown(kNeverStops);
  EXPECT_THAT(delivered(kStates), testing::Each(Not(HasSubstr(R"("userId":"")"))));
}

TEST(EndpointLog, HoldsNoSpokenWordAndNoErrorOfAnOrdinarySession) {
  const std::string log = support::log_of([] {
    Host host;
    ASSERT_TRUE(host.log_in());
    host.service.handle_telemetry_event(TranscriptPublish, kUtterance, kNeverStops);
    host.service.handle_telemetry_event(CustomEvent, R"({"name":"N","properties":"SPOKEN"})", kNeverStops);
    host.service.publish_transcripts(kUtterance, kNeverStops);
    host.settle();
    ASSERT_TRUE(host.log_out());
  });
  EXPECT_THAT(log, HasSubstr("UserV3: Event type TranscriptPublish not handled by V3, ignoring"));
  EXPECT_THAT(log, Not(HasSubstr("SPOKEN")));
  EXPECT_THAT(log, Not(testing::ContainsRegex("ERROR. (StateManager|Metrics|Endpoint)")));
}

TEST(EndpointLog, TellsOfEachBadReport) {
  const std::string log = support::log_of([] {
    Host host;
    ASSERT_TRUE(host.log_in());
    for (const auto type : {CallTrackEvent, EndpointStateEvent, RawUsageEvent}) {
      host.service.handle_telemetry_event(type, "{}", kNeverStops);
    }
    EXPECT_THAT(host.delivered(kStates), SizeIs(1));
  });
  for (
      const char* line :
      {"[WARN ] StateManager: Call track event: Missing 'data' field in JSON",
       R"x([ERROR] UserV3: Failed to handle CallTrackEvent: SerializationError("Missing 'data' field in JSON"))x",
       R"([ERROR] UserV3: Failed to handle endpoint state event: SerializationError("Missing 'states' field)",
       R"(Failed to handle raw usage event: SerializationError("Missing 'usage' field in RawUsageEvent)"}) {
    EXPECT_THAT(log, HasSubstr(line));
  }
}

}  // namespace
}  // namespace talvo_sdk::user
