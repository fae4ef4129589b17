// The provider of usage alone, and with the reporter that sends it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "endpoint/events/test_fixture.h"
#include "endpoint/metrics/metrics_reporter.h"
#include "endpoint/metrics/raw_metrics_provider.h"

namespace talvo_sdk::endpoint {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::Optional;

// Checks the sums of RawMetricsPayloadProvider by itself, then its work with a MetricsReporter
// that sends to a loopback server. The tests feed in running totals and compare the seconds that
// come out. take plays a reporter whose event was accepted, while prepare_payload without
// reset_window plays one whose event was not. The times given to take are plain numbers, whereas
// skip_raw_usage reads the fixture's clock.
constexpr std::string_view kUsage = "POST /usage";

struct Usage : testing::Test, TestEndpoint {
  Usage() { server.on(kUsage, loopback::Reply{}); }

  static std::vector<RawStreamUsage> total(std::uint64_t us, bool ended = false) {
    return {{.stream_id = "s", .model_type = "at", .duration_us = us, .ended = ended}};
  }

  // The seconds of a payload that is then accepted; 0 without one.
  std::uint64_t take(std::uint64_t now = 0) {
    const std::optional<std::string> body = provider.prepare_payload(settings, now).value();
    if (!body) return 0;
    provider.reset_window(now);
    return json::Any::parse(*body).at("metrics").at(0).at("duration");
  }

  std::vector<std::uint64_t> reported() {
    std::vector<std::uint64_t> seconds;
    for (const json::Any& event : events(kUsage)) seconds.push_back(event.at("metrics").at(0).at("duration"));
    return seconds;
  }

  // The reporter is built with it, so it has to be declared first. It is then also destroyed after
  // the reporter.
  RawMetricsPayloadProvider provider{clock, {"linux", "2.0.1"}};
  MetricsReporter reporter{setup,
                           "Test",
                           {.path = "/usage", .table_name = "t", .client_name = "c"},
                           types::enums::TelemetryEventType::EndpointMetricsEvent,
                           provider};
};

TEST_F(Usage, IsReportedInWholeSecondsAndTheRestLater) {
  provider.add_raw_usage(total(999'999));
  EXPECT_EQ(take(), 0U);
  provider.add_raw_usage(total(2'500'000));
  // The refusal comes before anything is marked, so the 2.5 s are still whole for the next call.
  EXPECT_EQ(provider.prepare_payload(std::nullopt, 0).error().detail,
            "Missing group settings for SDK usage metrics");
  EXPECT_THAT(provider.prepare_payload(settings, 0).value(),
              Optional(EndsWith(
                  R"("metrics":[{"streamId":"s","featureKey":"","parentFeatureKey":"","duration":2}]})")));
  provider.add_raw_usage(total(3'600'000));  // while that payload is on its way
  // Takes off the 2 s of the payload and not the 3.6 s known by now. The 1.6 s left give 1 s, and
  // then 0.6 s remain.
  provider.reset_window(0);
  EXPECT_EQ(take(), 1U);

  provider.add_raw_usage(total(1'000'000));  // backward
  // Measured from 3.6 s and not from the refused 1 s: 0.4 s join the 0.6 s left over and make
  // exactly one second.
  provider.add_raw_usage(total(4'000'000));
  EXPECT_EQ(take(), 1U);
}

TEST_F(Usage, CountsEachModelOfAStreamAndKeepsItsKeys) {
  // The third sample has no keys, so stt keeps "f" and "p" while its total rises to 3 s. The last
  // two lack a model type or a stream and are skipped. pii comes first in the result because the
  // map is sorted by model type within a stream.
  provider.add_raw_usage({{"s", "f", "p", "stt", 1'000'000},
                          {"s", "f", "", "pii", 2'000'000},
                          {"s", "", "", "stt", 3'000'000},
                          {"s", "f", "p", "", 4'000'000},
                          {"", "f", "p", "stt", 5'000'000}});
  EXPECT_THAT(
      provider.prepare_payload(settings, 0).value(),
      Optional(EndsWith(R"([{"streamId":"s","featureKey":"f","parentFeatureKey":"","duration":2},)"
                        R"({"streamId":"s","featureKey":"f","parentFeatureKey":"p","duration":3}]})")));
}

TEST_F(Usage, ThatWasClearedOrSkippedIsNeverReported) {
  provider.add_raw_usage(total(10'000'000));
  ASSERT_TRUE(provider.prepare_payload(settings, 0));
  provider.clear();
  // Finishes the pair that clear interrupted. It must find no mark, or the 10 s would be taken
  // from an empty count.
  provider.reset_window(0);
  provider.add_raw_usage(total(10'000'000));
  EXPECT_EQ(take(), 0U);
  provider.add_raw_usage(total(12'000'000));
  EXPECT_EQ(take(), 2U);
  // Moves the baseline from 12 s to 15 s without billing, so the total of 16 s yields just 1 s.
  provider.skip_raw_usage(total(15'000'000));
  provider.add_raw_usage(total(16'000'000));
  EXPECT_EQ(take(), 1U);
}

// A total that counts from 0 again shows that its window has gone.
TEST_F(Usage, IsForgottenFiveMinutesAfterItsLastSecondWasReported) {
  provider.add_raw_usage(total(1'000'000));
  EXPECT_EQ(take(0), 1U);
  EXPECT_EQ(take(1000), 0U);  // the stream lives
  provider.add_raw_usage(total(3'000'000, true));
  ASSERT_TRUE(provider.prepare_payload(settings, 1000));  // not accepted
  // The refused payload left 2 s waiting, so the ended stream wasn't finished at 1000. Its 300
  // seconds start here, when reset_window has taken them off.
  EXPECT_EQ(take(2000), 2U);
  EXPECT_EQ(take(2299), 0U);
  provider.add_raw_usage(total(3'000'000, true));
  // The repeated total added nothing, and prepare_payload drops the window at this time. The same
  // total then opens a new one and counts as 3 s.
  EXPECT_EQ(take(2300), 0U);
  provider.add_raw_usage(total(3'000'000, true));
  EXPECT_EQ(take(2300), 3U);
}

TEST_F(Usage, OfNobodyIsForgottenWithoutAReport) {
  provider.skip_raw_usage(total(3'000'000, true));
  clock.advance(5min);
  // Another stream's sample is enough to clear out "s", since each skipped batch looks through all
  // windows. add_raw_usage doesn't do that by itself.
  provider.skip_raw_usage({{.stream_id = "later", .model_type = "at", .duration_us = 1}});
  provider.add_raw_usage(total(3'000'000));
  EXPECT_EQ(take(), 3U);
}

TEST_F(Usage, WaitsForTheNextPeriodWhenItCouldNotBeSent) {
  reporter.start();
  provider.add_raw_usage(total(2'000'000));
  clock.advance(60s);  // no settings yet
  ASSERT_TRUE(clock.await_sleeper(60s));

  reporter.set_group_settings(settings);
  reporter.set_interval(25s);
  clock.advance(25s);
  ASSERT_TRUE(clock.await_sleeper(25s));
  provider.add_raw_usage(total(5'000'000));
  // Sends nothing: the 3 s added since the last report are still there for the stops below.
  reporter.stop(false);
  EXPECT_THAT(reported(), ElementsAre(2));

  // The first stop is refused and keeps its 3 s, the second delivers them, and the third has
  // nothing left. The list shows both attempts.
  server.on(kUsage, loopback::Reply{.status = 400}, loopback::Reply{});
  reporter.stop(true);
  reporter.stop(true);
  reporter.stop(true);
  EXPECT_THAT(reported(), ElementsAre(2, 3, 3));
}

TEST_F(Usage, IsReportedOnceByTwoStopsAtATime) {
  reporter.set_group_settings(settings);
  // The slow reply keeps the first event on its way while the second stop begins. Were the second
  // payload prepared before the first was reset, it would hold 3 s instead of 1.
  server.on(kUsage, loopback::Reply{.delay = 200ms});
  provider.add_raw_usage(total(2'000'000));
  auto first = std::async(std::launch::async, [this] { reporter.stop(true); });
  server.wait_for(kUsage);
  provider.add_raw_usage(total(3'000'000));
  reporter.stop(true);
  first.get();
  EXPECT_THAT(reported(), ElementsAre(2, 1));
}

}  // namespace
}  // namespace talvo_sdk::endpoint
