#include "endpoint/calls/call_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "endpoint/events/test_fixture.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

constexpr std::string_view kCounters = "POST /api/v1/events/qsi/counters";

struct Calls : testing::Test, TestEndpoint {
  Calls() { calls.set_group_settings(settings); }

  std::string now() const { return time_utils::current_utc_iso8601_millis(clock); }

  // What the manager makes of it: "c1 started", "c1 ended" or nothing.
  std::string track(const std::string& id, const std::string& start, const std::string& end = "") {
    const json::Any report = {{"data", {{"callId", id}, {"startTime", start}, {"endTime", end}}}};
    const auto change = calls.on_call_track_event(report.dump()).value();
    return change ? change->call_id + (change->started ? " started" : " ended") : "";
  }

  void say(const std::string& id, const std::string& speaker, const std::string& end,
           const std::string& start = "2025-01-01T10:00:05Z") {
    calls.update_talk_duration({id, speaker, "words", start, end});
  }

  CallManager calls{setup};
};

TEST_F(Calls, AreFollowedOneAtATime) {
  EXPECT_EQ(track("c1", now()), "c1 started");
  EXPECT_EQ(track("c1", now()), "");
  EXPECT_EQ(track("c2", now()), "");
  EXPECT_EQ(track("c2", now(), now()), "c2 ended");
  EXPECT_EQ(calls.active_call().value().id, "c1");
  EXPECT_THAT(calls.ended_calls(), IsEmpty());

  EXPECT_EQ(calls.on_call_track_event(R"({"callId":"c1"})").error(), "Missing 'data' field in JSON");
  EXPECT_THAT(calls.on_call_track_event(R"({"data":{"callId":"c1","startTime":"","endTime":null}})").error(),
              StartsWith("Failed to deserialize data: "));

  EXPECT_EQ(track("c1", now(), now()), "c1 ended");
  EXPECT_EQ(track("c1", now(), now()), "c1 ended");
  EXPECT_FALSE(calls.active_call());
  EXPECT_THAT(calls.ended_calls(), ElementsAre("c1"));
}

TEST_F(Calls, CountEachFeatureFromTheirStartOrFromItsOwn) {
  calls.on_state_update(AtEngagedStatusChanged{true});
  clock.advance(30s);
  track("c1", "yesterday");
  for (const StateUpdate& update : std::initializer_list<StateUpdate>{
           NcEngagedStatusChanged{true}, InboundNcEngagedStatusChanged{true}, SeEngagedStatusChanged{true},
           InboundSeEngagedStatusChanged{true}, LtEngagedStatusChanged{true},
           InboundLtEngagedStatusChanged{true}, InboundAtEngagedStatusChanged{true}}) {
    clock.advance(1s);
    calls.on_state_update(update);
  }
  track("c1", "yesterday", "today");
  clock.advance(30s);
  calls.flush_metric_snapshot("c1", false);
  EXPECT_EQ(events(kCounters).at(0).at("metrics"),
            json::to_any(CallMetricsData{7, 0, 0, 7, 6, 5, 4, 3, 2, 1}));
}

TEST_F(Calls, CountTalkUntilTheyAreFlushed) {
  track("c1", now());
  say("c1", "Outbound", "2025-01-01T10:00:09Z");
  say("c1", "outbound", "2025-01-01T10:00:01Z");            // backward: 1 s
  say("c1", "INBOUND", "2025-01-01T10:00:09Z", "no time");  // 1 s
  say("c1", "mixed", "2025-01-01T10:00:09Z");
  say("c0", "inbound", "2025-01-01T10:00:09Z");
  track("c1", now(), now());
  track("c2", now());
  say("c1", "inbound", "2025-01-01T10:00:25Z");
  calls.flush_metric_snapshot("c1", false);
  say("c1", "inbound", "2025-01-01T10:00:25Z");
  track("c2", now(), now());
  calls.flush_metric_snapshot("c2", false);
  EXPECT_THAT(counted(kCounters, "agentTalkDuration"), ElementsAre(5, 0));
  EXPECT_THAT(counted(kCounters, "customerTalkDuration"), ElementsAre(21, 0));
}

TEST_F(Calls, AreReportedInWindowsThatAddUp) {
  calls.set_interval(25s);
  const std::string start = now();
  track("c1", start);
  for (int period = 0; period < 2; ++period) {
    clock.advance(25s);
    ASSERT_TRUE(clock.await_sleeper(25s));
  }
  clock.advance(4s);
  track("c1", start, now());
  clock.advance(100s);
  calls.flush_metric_snapshot("c1", true);
  EXPECT_THAT(counted(kCounters, "callDuration"), testing::UnorderedElementsAre(25, 25, 4));
}

TEST_F(Calls, AddUpWhenTheirEndMeetsAReportAndUtterances) {
  constexpr std::uint64_t kCalls = 20, kUtterances = 200;
  for (std::uint64_t call = 0; call < kCalls; ++call) {
    const std::string start = now();
    track("c1", start);
    std::jthread speaker([this] {
      for (std::uint64_t each = 0; each < kUtterances; ++each) say("c1", "outbound", "2025-01-01T10:00:06Z");
    });
    clock.advance(60s);
    for (std::uint64_t each = 0; each < kUtterances; ++each) say("c1", "inbound", "2025-01-01T10:00:06Z");
    track("c1", start, now());
    speaker.join();
    calls.flush_metric_snapshot("c1", false);
  }
  EXPECT_EQ(sum(kCounters, "callDuration"), kCalls * 60);
  EXPECT_EQ(sum(kCounters, "agentTalkDuration"), kCalls * kUtterances);
  EXPECT_EQ(sum(kCounters, "customerTalkDuration"), kCalls * kUtterances);
}

TEST_F(Calls, KeepWhatComesWhileAReportIsOnItsWay) {
  CallMetricsPayloadProvider provider(clock, [] { return Call{"c1", "start"}; });
  provider.update_metric(&CallMetricsData::call_duration, true, 100);
  provider.update_metric(&CallMetricsData::at_engaged_duration, true, 100);
  provider.add(&CallMetricsData::agent_talk_duration, 3);
  ASSERT_TRUE(provider.prepare_payload(settings, 130).value());

  provider.add(&CallMetricsData::agent_talk_duration, 5);
  provider.update_metric(&CallMetricsData::at_engaged_duration, false, 132);
  provider.update_metric(&CallMetricsData::nc_engaged_duration, true, 133);
  provider.reset_window(130);
  EXPECT_EQ(json::write(provider.get_current_metrics(150)), json::write(CallMetricsData{20, 5, 0, 2, 17}));
}

TEST_F(Calls, LoseOnlyTheWindowInWhichTheClockIsSetBack) {
  CallMetricsPayloadProvider provider(clock, [] { return Call{"c1", "start"}; });
  provider.update_metric(&CallMetricsData::call_duration, true, 100);
  ASSERT_TRUE(provider.prepare_payload(settings, 50).value());
  provider.reset_window(50);
  EXPECT_EQ(provider.get_current_metrics(70).call_duration, 20);
}

}  // namespace
}  // namespace talvo_sdk::endpoint
