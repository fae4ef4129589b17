#include "endpoint/metrics/metrics_counter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "endpoint/events/test_fixture.h"

namespace talvo_sdk::endpoint {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

constexpr std::string_view kCounter = "POST /api/v1/events/counter";
const ModelState kOn{.state = true};

TEST(MetricsWindow, TimesEachSwitchUnderItsOwnKey) {
  const StateUpdate in_order_of_keys[] = {
      LoggedInStatusChanged{true},         MicEngagedStatusChanged{true},
      SpeakerEngagedStatusChanged{true},   AtEngagedStatusChanged{true},
      InboundAtEngagedStatusChanged{true}, NcEngagedStatusChanged{true},
      InboundNcEngagedStatusChanged{true}, AtEnabledStatusChanged{kOn},
      InboundAtStatusChanged{kOn},         NcEnabledStatusChanged{kOn},
      InboundNcStatusChanged{kOn},         SeEngagedStatusChanged{true},
      InboundSeEngagedStatusChanged{true}, SeEnabledStatusChanged{kOn},
      InboundSeStatusChanged{kOn},         LtEngagedStatusChanged{true},
      InboundLtEngagedStatusChanged{true}, LtEnabledStatusChanged{kOn},
      InboundLtStatusChanged{kOn},         CallStatusChanged{CallStatus{"c1", true}}};
  MetricsWindow window;
  std::uint64_t second = 0;
  for (const StateUpdate& update : in_order_of_keys) window.add(update, ++second);

  const MetricsData totals = window.close(20);
  EXPECT_EQ(json::write(totals),
            json::write(MetricsData{19, 18, 17, 16, 15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1}));
  EXPECT_EQ(json::write(to_metrics_data(totals)),
            json::write(MetricsData{19, 18, 17, 12, 11, 10, 9, 12, 11, 10, 9, 6, 5, 6, 5, 2, 1, 2, 1}));
}

TEST(MetricsWindow, AddsUpSpansAndCarriesWhatIsOnIntoTheNextOne) {
  MetricsWindow window;
  for (const auto& [on, second] :
       {std::pair{true, 100}, {true, 110}, {false, 160}, {false, 165}, {true, 170}}) {
    window.add(MicEngagedStatusChanged{on}, second);
  }
  EXPECT_EQ(window.close(175).mic_engaged_duration, 65U);
  EXPECT_EQ(window.close(180).mic_engaged_duration, 5U);

  window.add(MicEngagedStatusChanged{false}, 90);  // the clock was set back
  EXPECT_EQ(window.close(95).mic_engaged_duration, 0U);
}

struct Counter : testing::Test, TestEndpoint {
  Counter() { counter.update_latest_state(LoggedInStatusChanged{true}); }

  // Lets the time pass once the task has done its last report and waits for the next.
  void pass(std::chrono::seconds time, std::chrono::seconds until_next_report) {
    ASSERT_TRUE(clock.await_sleeper(until_next_report));
    clock.advance(time);
  }

  MetricsCounter counter{setup, token};
};

TEST_F(Counter, ReportsAtItsStartEachPeriodAndBeforeANewPeriod) {
  counter.set_group_settings(settings);
  counter.start();
  counter.start();
  counter.set_interval(60s);
  pass(60s, 60s);
  pass(7s, 60s);
  counter.set_interval(25s);
  pass(25s, 25s);
  pass(3s, 25s);
  counter.stop();
  EXPECT_THAT(counted(kCounter, "loggedInDuration"), ElementsAre(0, 60, 7, 0, 25));
}

TEST_F(Counter, KeepsAWindowThatItCouldNotQueue) {
  counter.start();
  pass(60s, 60s);
  pass(0s, 60s);
  counter.set_group_settings(settings);
  pass(60s, 60s);
  pass(0s, 60s);
  EXPECT_THAT(counted(kCounter, "loggedInDuration"), ElementsAre(120));
}

TEST_F(Counter, LosesNothingDuringASlowSend) {
  counter.set_group_settings(settings);
  server.on(
      kCounter,
      [this](const loopback::Request&) {
        counter.update_latest_state(MicEngagedStatusChanged{true});
        clock.advance(2s);
        return loopback::Reply{};
      },
      loopback::Reply{});
  clock.advance(3s);
  EXPECT_TRUE(counter.send_metrics_event_and_reset());
  EXPECT_TRUE(counter.send_metrics_event_and_reset());
  EXPECT_THAT(counted(kCounter, "loggedInDuration"), ElementsAre(3, 2));
  EXPECT_THAT(counted(kCounter, "micEngagedDuration"), ElementsAre(0, 2));
}

}  // namespace
}  // namespace talvo_sdk::endpoint
