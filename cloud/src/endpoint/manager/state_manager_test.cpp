#include "endpoint/manager/state_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <future>
#include <set>
#include <thread>

#include "endpoint/events/test_fixture.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

using namespace std::chrono_literals;
using loopback::Reply;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr std::string_view kStates = "POST /api/v1/events/states";
constexpr std::string_view kCounter = "POST /api/v1/events/counter";
constexpr std::string_view kUsage = "POST /api/v1/events/sdk/counter";
constexpr std::string_view kCallCounters = "POST /api/v1/events/qsi/counters";
constexpr std::string_view kTranscripts = "POST /api/v1/calls/*/transcripts";

struct Manager : testing::Test, TestEndpoint {
  // The steps of the account client, at a login and at a heartbeat that brings changes.
  void log_in(const std::string& user = "u1") {
    settings.endpoint.user_id = user;
    manager.set_group_settings(settings);
    manager.restart_background_workers();
    EXPECT_TRUE(manager.update_state(LoggedInStatusChanged{true}));
    settle();
  }

  Result log_out() {
    manager.finalize_active_call(false);
    Result told = manager.update_state(LoggedInStatusChanged{false});
    settle();
    manager.set_group_settings({});
    manager.stop_background_workers();
    return told;
  }

  void report(const std::string& states) {
    EXPECT_TRUE(manager.handle_endpoint_state_event(R"({"states":)" + states + "}"));
  }

  void use(int seconds_in_all) {
    EXPECT_TRUE(manager.handle_raw_usage_event(
        fmt::format(R"({{"usage":{{"streams":[["s","","","nc",{}000000]]}}}})", seconds_in_all)));
  }

  void track(const std::string& id, bool ends, bool awaits_drain = true) {
    const std::string now = time_utils::current_utc_iso8601_millis(clock);
    const json::Any event = {
        {"data",
         {{"callId", id}, {"startTime", now}, {"endTime", ends ? now : ""}, {"awaitsDrain", awaits_drain}}}};
    EXPECT_TRUE(manager.handle_call_track_event(event.dump()));
  }

  // The "states" of the events so far, as they were written.
  std::vector<std::string> states() {
    std::vector<std::string> texts;
    for (const std::string& body : delivered(kStates)) {
      const std::size_t begin = body.find(R"("states":)") + 9;
      texts.push_back(body.substr(begin, body.size() - begin - 1));
    }
    return texts;
  }

  // "u1: 3" for each report of usage.
  std::vector<std::string> billed() {
    std::vector<std::string> lines;
    for (json::Any& event : events(kUsage)) {
      lines.push_back(json::any_text(event["endpoint"]["userId"]) + ": " +
                      event["metrics"][0]["duration"].dump());
    }
    return lines;
  }

  // "c1 Completed 3" for each publication.
  std::vector<std::string> published() {
    settle();
    std::vector<std::string> lines;
    for (const loopback::Request& request : server.requests(kTranscripts)) {
      json::Any body = json::Any::parse(request.body);
      lines.push_back(fmt::format("{} {} {}", request.target.substr(14, 2),
                                  json::any_text(body["transcriptState"]),
                                  body["utterances"][0]["sequenceId"].dump()));
    }
    return lines;
  }

  StateManager manager{setup};
};

// ---- State events

TEST_F(Manager, TellsEachChangeWithWhatFollowsFromIt) {
  report(R"({"speakerEngagedStatus":true})");  // nobody to tell yet
  EXPECT_EQ(manager.send_state_event({}, false).error().text(),
            "Serialization error: Missing group settings");
  log_in();
  report(R"({"seEnabledStatus":{"state":true,"modelInUse":"m2"},"seEngagedStatus":true})");
  report(R"({"atEnabledStatus":{"state":true,"modelInUse":"m1"}})");
  report(R"({"ncEnabledStatus":{"state":true,"modelInUse":"m3"}})");
  report(R"({"speakerEngagedStatus":true})");
  report("{}");
  EXPECT_FALSE(manager.handle_endpoint_state_event(R"({"states":{"micEngagedStatus":true,"callStatus":1}})"));
  EXPECT_TRUE(log_out());

  EXPECT_THAT(states(),
              ElementsAre(R"({"loggedInStatus":true})",
                          R"({"seEngagedStatus":true,"seEnabledStatus":{"state":true,"modelInUse":"m2"}})",
                          R"({"atEnabledStatus":{"state":true,"modelInUse":"m1"},"seEngagedStatus":false,)"
                          R"("seEnabledStatus":{"state":false,"modelInUse":""}})",
                          R"({"atEnabledStatus":{"state":false,"modelInUse":""},)"
                          R"("ncEnabledStatus":{"state":true,"modelInUse":"m3"}})",
                          "{}",
                          R"({"loggedInStatus":false,"speakerEngagedStatus":false,)"
                          R"("ncEnabledStatus":{"state":false,"modelInUse":"m3"}})"));
}

TEST_F(Manager, KnowsTheMachineAndForgetsTheUsersDevices) {
  log_in();
  report(R"({"hardwareState":{"mic":{"name":"n","vendor":"v","connectionType":"Usb"}}})");
  EXPECT_TRUE(manager.get_current_state().hardware_state.mic);
  EXPECT_TRUE(log_out());
  EXPECT_EQ(manager.get_current_state().hardware_state,
            (HardwareState{"unknown unknown", "unknown", "HOST"}));
}

TEST_F(Manager, SendsWhatWaitsWithTheNewToken) {
  log_in();
  server.wait_for(kCounter);
  const std::string old_header = "Bearer " + settings.bearer_token, renewed = loopback::token_for("B");
  server.on("POST *", [old_header](const loopback::Request& request) {
    return Reply{.status = request.header("Authorization") == old_header ? 401 : 200};
  });
  report(R"({"micEngagedStatus":true})");
  settle();
  const std::size_t earlier = states().size();
  manager.set_bearer_token(auth_token::JwtToken::parse(renewed).value());
  report(R"({"micEngagedStatus":false})");
  const std::vector<std::string> all = states();
  EXPECT_THAT(std::span(all).subspan(earlier),
              ElementsAre(R"({"micEngagedStatus":true})", R"({"micEngagedStatus":false})"));

  use(1);
  track("c1", false);
  EXPECT_TRUE(log_out());
  for (const std::string_view pattern : {kStates, kCounter, kUsage, kCallCounters, kTranscripts}) {
    const loopback::Headers headers = server.requests(pattern).back().headers;
    EXPECT_THAT(headers, testing::Contains(testing::Key("Authorization")).Times(1)) << pattern;
    EXPECT_EQ(loopback::find_header(headers, "Authorization"), "Bearer " + renewed) << pattern;
  }
}

TEST_F(Manager, StoresEventsInTheOrderOfTheChanges) {
  log_in();
  const auto change = [this](const std::string& name) {
    for (int i = 0; i < 10; ++i) report(fmt::format(R"({{"ltLanguages":["{}","{}"]}})", name, i));
  };
  auto other = std::async(std::launch::async, change, "a");
  change("b");
  other.get();

  const std::vector<std::string> all = states();
  EXPECT_EQ(std::set(all.begin(), all.end()).size(), 21U);
  EXPECT_EQ(all.back(), R"({"ltLanguages":)" + json::write(manager.get_current_state().lt_languages) + "}");
}

TEST_F(Manager, ReportsAndBillsAllWithoutADirectory) {
  std::ofstream(setup.config_dir) << "in the way";
  log_in();
  track("c1", false);
  use(2);
  clock.advance(5s);
  EXPECT_TRUE(log_out());
  EXPECT_THAT(billed(), ElementsAre("u1: 2"));
  EXPECT_EQ(sum(kCounter, "loggedInDuration"), 5U);
  for (const std::string_view pattern : {kStates, kCallCounters, kTranscripts}) {
    EXPECT_THAT(delivered(pattern), testing::Not(IsEmpty())) << pattern;
  }
}

// ---- Counters and usage

TEST_F(Manager, CountsFromLoginToLogout) {
  manager.set_group_settings(settings);
  EXPECT_TRUE(manager.update_states({LoggedInStatusChanged{true}, AtEngagedStatusChanged{true}}));
  clock.advance(3s);
  report(R"({"atEnabledStatus":{"state":true,"modelInUse":"m1"}})");
  server.wait_for(kCounter);
  clock.advance(2s);
  EXPECT_TRUE(log_out());
  clock.advance(1h);
  log_in("u2");
  clock.advance(10s);
  EXPECT_TRUE(log_out());

  EXPECT_EQ(sum(kCounter, "loggedInDuration"), 15U);
  EXPECT_EQ(sum(kCounter, "atEnabledDuration"), 2U);
  EXPECT_EQ(sum(kCounter, "atEngagedDuration"), 2U);
}

// The batch switches SE off and on again, which leaves it on and AT off.
TEST_F(Manager, CountsABatchAsItWasApplied) {
  log_in();
  report(R"({"seEnabledStatus":{"state":true,"modelInUse":"m2"}})");
  report(
      R"({"atEnabledStatus":{"state":true,"modelInUse":"m1"},"seEnabledStatus":{"state":true,"modelInUse":"m2"}})");
  clock.advance(4s);
  EXPECT_TRUE(log_out());
  EXPECT_EQ(sum(kCounter, "seEnabledDuration"), 4U);
  EXPECT_EQ(sum(kCounter, "atEnabledDuration"), 0U);
}

TEST_F(Manager, BillsWhoeverIsLoggedInEveryPeriod) {
  manager.set_counter_interval(25s);
  use(1);
  log_in();
  use(4);
  clock.advance(25s);
  server.wait_for(kUsage);
  use(6);
  EXPECT_TRUE(log_out());
  use(10);
  log_in("u2");
  use(11);
  EXPECT_FALSE(manager.handle_raw_usage_event("{}"));
  EXPECT_TRUE(log_out());
  EXPECT_THAT(billed(), ElementsAre("u1: 3", "u1: 2", "u2: 1"));
}

// A periodic report, a screen lock and a heartbeat that brings a new period race for the same seconds.
TEST_F(Manager, BillsEachSecondOnceWhateverHappensAtTheSameTime) {
  constexpr int kRounds = 30;
  log_in();
  for (int round = 1; round <= kRounds; ++round) {
    use(2 * round - 1);
    const std::jthread screen([this] {
      manager.handle_screen_lock(true);
      manager.handle_screen_lock(false);
    });
    const std::jthread heartbeat([this, round] {
      manager.set_counter_interval(std::chrono::seconds(20 + round % 2));
      manager.set_group_settings(settings);
      EXPECT_TRUE(manager.update_state(LoggedInStatusChanged{true}));
    });
    clock.advance(21s);
    use(2 * round);
  }
  EXPECT_TRUE(log_out());

  int seconds = 0;
  for (const json::Any& event : events(kUsage))
    seconds += event.at("metrics").at(0).at("duration").get<int>();
  EXPECT_EQ(seconds, 2 * kRounds);
}

// After the outage the service refuses the usage, since nobody is logged in whose token could go with it.
TEST_F(Manager, KeepsUsageThroughAnOutageOfYearsUntilTheNextLogin) {
  log_in();
  use(3);
  server.on(kUsage, Reply{.status = 404});  // as some gateways report it
  EXPECT_TRUE(log_out());
  EXPECT_THAT(billed(), ElementsAre("u1: 3", "u1: 3"));

  server.on(kUsage, [](const loopback::Request& request) {
    return Reply{.status = request.header("Authorization") ? 200 : 403};
  });
  clock.advance(std::chrono::years(9));
  server.wait_for(kUsage, 3);
  log_in("u2");
  use(4);
  clock.advance(60s);
  server.wait_for(kUsage, 5);
  EXPECT_THAT(billed(), ElementsAre("u1: 3", "u1: 3", "u1: 3", "u1: 3", "u2: 1"));
}

TEST_F(Manager, LeavesNothingToTheNextUserWhenTheLogoutsEventsFail) {
  log_in();
  use(3);
  clock.advance(5s);
  settings.group_timezone = "Mars/Olympus";
  manager.set_group_settings(settings);
  EXPECT_EQ(log_out().error().detail, "Invalid timezone name: Mars/Olympus");

  settings.group_timezone = "UTC";
  log_in("u2");
  use(4);
  EXPECT_TRUE(log_out());
  EXPECT_THAT(billed(), ElementsAre("u2: 1"));
}

TEST_F(Manager, PausesWhileTheScreenIsLocked) {
  log_in();
  server.wait_for(kCounter);
  use(1);
  clock.advance(5s);
  manager.handle_screen_lock(true);
  EXPECT_THAT(billed(), ElementsAre("u1: 1"));

  log_in();  // a heartbeat
  use(3);
  clock.advance(10min);
  manager.handle_screen_lock(false);
  server.wait_for(kCounter, 3);
  clock.advance(60s);
  server.wait_for(kCounter, 4);
  server.wait_for(kUsage, 2);
  EXPECT_THAT(counted(kCounter, "loggedInDuration"), ElementsAre(0, 5, 0, 60));
  EXPECT_THAT(billed(), ElementsAre("u1: 1", "u1: 2"));
}

TEST_F(Manager, TakesANewLoginForAnUnlock) {
  log_in();
  manager.handle_screen_lock(true);
  EXPECT_TRUE(log_out());
  log_in("u2");
  use(1);
  clock.advance(60s);
  server.wait_for(kUsage);
}

TEST_F(Manager, TakesSettingsWhileALogoutPosts) {
  log_in();
  use(1);
  loopback::Gate gate;
  server.on(kUsage, Reply{.hold = gate});
  auto logout =
      std::async(std::launch::async, [this] { return manager.update_state(LoggedInStatusChanged{false}); });
  server.wait_for(kUsage);
  manager.set_group_settings(settings);
  EXPECT_EQ(logout.wait_for(0s), std::future_status::timeout);
  gate.open();
  EXPECT_TRUE(logout.get());
}

TEST_F(Manager, KeepsEventsWhileItsWorkersAreStopped) {
  log_in();
  manager.stop_background_workers();
  report(R"({"micEngagedStatus":true})");
  manager.drain_active_call("c1", false);
  EXPECT_THAT(states(), SizeIs(1));
  EXPECT_THAT(published(), IsEmpty());
  manager.restart_background_workers();
  EXPECT_THAT(states(), SizeIs(2));
  EXPECT_THAT(published(), SizeIs(1));
}

TEST_F(Manager, WaitsForAllSilentServicesTogetherAtALogout) {
  log_in();
  server.on("POST *", Reply{.hold = loopback::Gate()});
  report(R"({"micEngagedStatus":true})");
  manager.drain_active_call("c1", false);
  server.wait_for(kStates, 2);
  server.wait_for(kTranscripts);
  auto stopped = std::async(std::launch::async, [this] { manager.stop_background_workers(); });
  for (int half = 0; half < 2; ++half) {
    ASSERT_TRUE(clock.await_sleeper(350ms));
    clock.advance(350ms);
  }
  EXPECT_EQ(stopped.wait_for(10s), std::future_status::ready);
  clock.advance(1s);  // or it would wait for ever
}

// ---- Calls

TEST_F(Manager, ReportsACallFromItsStartToItsDrain) {
  log_in();
  const std::string call = R"({"data":{"callId":"c1","startTime":"2025-01-01T10:00:00Z")";
  EXPECT_TRUE(manager.handle_call_track_event(call + "}}"));
  EXPECT_TRUE(manager.handle_call_track_event(call + "}}"));
  EXPECT_EQ(manager.handle_call_track_event("{}").error().text(),
            "Serialization error: Missing 'data' field in JSON");
  EXPECT_TRUE(
      manager.publish_transcripts({"c1", "outbound", "hi", "2025-01-01T10:00:01Z", "2025-01-01T10:00:04Z"}));
  EXPECT_TRUE(
      manager.publish_transcripts({"c1", "inbound", "oh", "2025-01-01T10:00:05Z", "2025-01-01T10:00:05Z"}));
  EXPECT_TRUE(
      manager.handle_call_track_event(call + R"(,"endTime":"2025-01-01T10:01:40Z","awaitsDrain":true}})"));
  manager.drain_active_call("c1", false);
  manager.drain_active_call("c1", false);

  const std::vector<json::Any> counters = events(kCallCounters);
  ASSERT_THAT(counters, SizeIs(1));
  EXPECT_EQ(counters[0].at("metrics"), json::to_any(CallMetricsData{100, 3, 1}));
  EXPECT_EQ(counters[0].at("callStartTimeGroupTz"), "2025-01-01T05:00:00.000-05:00");
  EXPECT_THAT(published(),
              ElementsAre("c1 InProgress 1", "c1 InProgress 2", "c1 Completed 3", "c1 Completed 1"));
  EXPECT_THAT(states(), ElementsAre(testing::_, R"({"callStatus":{"state":true,"callId":"c1"}})",
                                    R"({"callStatus":{"state":false,"callId":"c1"}})"));
}

// The host reports it, and nobody transcribes it.
TEST_F(Manager, DrainsACallAtItsEndWhenNoTranscriptsFollow) {
  log_in();
  track("c1", false, false);
  clock.advance(2s);
  track("c1", true, false);
  track("c1", true, false);
  EXPECT_THAT(counted(kCallCounters, "callDuration"), ElementsAre(2));
  EXPECT_THAT(published(), ElementsAre("c1 Completed 1"));
}

TEST_F(Manager, StopsTimingInCallsWhatARivalOrALogoutSwitchesOff) {
  log_in();
  report(R"({"seEngagedStatus":true,"atEngagedStatus":true})");
  track("c1", false);
  clock.advance(2s);
  report(R"({"atEnabledStatus":{"state":true,"modelInUse":"m1"}})");
  clock.advance(3s);
  EXPECT_TRUE(log_out());

  log_in("u2");
  track("c2", false);
  clock.advance(4s);
  EXPECT_TRUE(log_out());
  EXPECT_THAT(counted(kCallCounters, "callDuration"), ElementsAre(5, 4));
  EXPECT_THAT(counted(kCallCounters, "seEngagedDuration"), ElementsAre(2, 0));
  EXPECT_THAT(counted(kCallCounters, "atEngagedDuration"), ElementsAre(5, 0));
}

TEST_F(Manager, FinalisesEveryCallThatIsNotDrained) {
  log_in();
  for (const char* id : {"c3", "c2"}) {
    track(id, false);
    track(id, true);
  }
  track("c1", false);
  settle();
  manager.stop_background_workers();  // what arrives now was posted at once
  manager.finalize_active_call(true);
  manager.finalize_active_call(true);
  EXPECT_THAT(published(), ElementsAre("c3 Completed 1", "c2 Completed 1", "c1 Completed 1"));
  EXPECT_THAT(events(kCallCounters), SizeIs(3));
  EXPECT_EQ(states().back(), R"({"callStatus":{"state":false,"callId":"c1"}})");
}

}  // namespace
}  // namespace talvo_sdk::endpoint
