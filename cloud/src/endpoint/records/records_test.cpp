/*
 * Checks the exact JSON text of the events made for the event service and the reading of raw usage
 * reports. The event tests share a fixture whose manual clock and settings fix the times, names
 * and ids, so whole texts can be compared, key order included. A further test empties or misspells
 * the group's time zone to show which events can still be made. The usage tests feed texts to
 * parse_raw_usage and look at the batch written back as JSON, or at the beginning of the error.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "endpoint/records/events.h"
#include "endpoint/records/raw_usage.h"
#include "support/manual_clock.h"

namespace talvo_sdk::endpoint {
namespace {

using namespace std::chrono_literals;
using testing::StartsWith;

class EndpointEvents : public testing::Test {
 protected:
  // A time on sys_days is UTC, and 30500ms is 30.5 seconds, so the clock stands at 10:20:30.500.
  // New York is five hours behind in January, which gives 05:20:30.500-05:00 in the expected
  // texts.
  EndpointEvents() { clock.set_wall(std::chrono::sys_days(2025y / 1 / 15) + 10h + 20min + 30500ms); }

  support::ManualClock clock;
  GroupSettings settings{{"u1", "Ann Lee"}, {"g1", "Team"}, {"v1", "2.0.1"}, "America/New_York", "token"};
};

// Each text is compared whole, so renaming, moving or dropping a key in any of these events fails
// here.
TEST_F(EndpointEvents, HaveTheirKeysInOrder) {
  // The part that all five events share. It follows the event type directly, except where an event
  // name or an iKey comes between.
  const std::string head =
      R"("eventTime":"2025-01-15T10:20:30.500Z","eventTimeGroupTz":"2025-01-15T05:20:30.500-05:00",)"
      R"("groupTimezone":"America/New_York","endpoint":{"userId":"u1","name":"Ann Lee"},)"
      R"("group":{"id":"g1","name":"Team"},)";
  // The model is the id "v1" from the settings, not the version beside it.
  const std::string app = R"("app":{"model":"v1","version":"2.0.1"},)";

  EXPECT_EQ(json::write(TelemetryEndpointStateEvent::create(clock, settings, {}).value()),
            R"({"eventType":"ENDPOINT_STATE",)" + head + app + R"("states":{}})");

  EXPECT_EQ(json::write(EndpointTelemetryEventPayload::create(clock, settings, "N", {{"a", 1}}, 2).value()),
            R"({"eventType":"ENDPOINT_TELEMETRY","eventName":"N",)" + head + app +
                R"("device":{"a":1},"properties":2})");

  // Nineteen different numbers in the order of the fields: two durations that were swapped, in the
  // struct or in the JSON, would show.
  const MetricsData metrics{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19};
  EXPECT_EQ(json::write(EndpointMetricsEvent::create(clock, settings, metrics).value()),
            R"({"eventType":"ENDPOINT_METRICS",)" + head + app +
                R"("metrics":{"loggedInDuration":1,"micEngagedDuration":2,"speakerEngagedDuration":3,)"
                R"("atEngagedDuration":4,"inboundAtEngagedDuration":5,"ncEngagedDuration":6,)"
                R"("inboundNcEngagedDuration":7,"atEnabledDuration":8,"inboundAtEnabledDuration":9,)"
                R"("ncEnabledDuration":10,"inboundNcEnabledDuration":11,"seEngagedDuration":12,)"
                R"("inboundSeEngagedDuration":13,"seEnabledDuration":14,"inboundSeEnabledDuration":15,)"
                R"("ltEngagedDuration":16,"inboundLtEngagedDuration":17,"ltEnabledDuration":18,)"
                R"("inboundLtEnabledDuration":19}})");

  // This event carries the SDK's platform and version in place of the app.
  const auto usage =
      SdkEndpointMetricsEvent::create(clock, settings, {"linux", "2.0.1"}, {{"s", "f", "p", 2}});
  // The iKey isn't known beforehand, so the expected text takes it from the event itself.
  EXPECT_EQ(json::write(usage.value()),
            R"({"eventType":"SDK_ENDPOINT_METRICS","iKey":")" + usage->i_key + R"(",)" + head +
                R"("sdk":{"platform":"linux","version":"2.0.1"},)"
                R"("metrics":[{"streamId":"s","featureKey":"f","parentFeatureKey":"p","duration":2}]})");
  // The clock hasn't moved between the two events, so their keys must differ by something other
  // than the time.
  EXPECT_NE(SdkEndpointMetricsEvent::create(clock, settings, {}, {})->i_key, usage->i_key);

  const CallMetricsData call{1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  // The start time of the call isn't parsed: even "yesterday" goes out unchanged, under both keys.
  EXPECT_EQ(json::write(EndpointCallCountersEvent::create(clock, settings, call, "c1", "yesterday").value()),
            R"({"eventType":"ENDPOINT_CALL_COUNTERS",)" + head + app +
                R"("metrics":{"callDuration":1,"agentTalkDuration":2,"customerTalkDuration":3,)"
                R"("atEngagedDuration":4,"ncEngagedDuration":5,"inboundNcEngagedDuration":6,)"
                R"("seEngagedDuration":7,"inboundSeEngagedDuration":8,"ltEngagedDuration":9,)"
                R"("inboundLtEngagedDuration":10},"callId":"c1","callStartTime":"yesterday",)"
                R"("callStartTimeGroupTz":"yesterday"})");
}

// An empty zone is taken as UTC by the state and telemetry events, while the metrics, SDK metrics
// and call counters events fail. A name that is there but unknown is an error even for the state
// event.
TEST_F(EndpointEvents, NeedAZoneOnlyForCounters) {
  // This makes a whole second, 31.000, where the two forms part: the UTC time keeps its three
  // zeros, the group's time drops the fraction.
  clock.advance(500ms);
  settings.group_timezone = "";
  const EventHead head = TelemetryEndpointStateEvent::create(clock, settings, {}).value().head;
  EXPECT_EQ(head.event_time, "2025-01-15T10:20:31.000Z");
  EXPECT_EQ(head.event_time_group_tz, "2025-01-15T10:20:31+00:00");
  EXPECT_TRUE(EndpointTelemetryEventPayload::create(clock, settings, "N", {}, {}));
  EXPECT_EQ(EndpointMetricsEvent::create(clock, settings, {}).error().text(),
            "Serialization error: Invalid timezone '': failed to parse timezone");
  EXPECT_FALSE(SdkEndpointMetricsEvent::create(clock, settings, {}, {}));
  EXPECT_FALSE(EndpointCallCountersEvent::create(clock, settings, {}, "c1", ""));

  // Zone names are matched by case, so "utc" isn't found.
  settings.group_timezone = "utc";
  EXPECT_EQ(TelemetryEndpointStateEvent::create(clock, settings, {}).error().debug(),
            R"(SerializationError("Invalid timezone name: utc"))");
}

TEST(RawUsage, IsReadWithItsDefaults) {
  // One stream comes as an object with an unknown key, which is passed over, the other as an array
  // that stops after durationUs.
  const auto batch = parse_raw_usage(
      R"({"usage":{"streams":[{"streamId":"s","modelType":"nc","durationUs":15,"x":1},["t","f","p","at",10]]}})");
  EXPECT_EQ(
      json::write(batch.value()),
      R"([{"streamId":"s","featureKey":"","parentFeatureKey":"","modelType":"nc","durationUs":15,"ended":false},)"
      R"({"streamId":"t","featureKey":"f","parentFeatureKey":"p","modelType":"at","durationUs":10,"ended":false}])");
}

TEST(RawUsage, IsRefusedWhole) {
  const std::string bad_streams = "Failed to deserialize raw usage streams: ";
  // The streams lists fail for different reasons: null is no list, -1 doesn't fit an unsigned
  // duration though the stream before it is good, an array of four values lacks the duration, and
  // the last object lacks modelType.
  const std::pair<std::string, std::string> cases[] = {
      {"{", "Failed to parse raw usage JSON: "},
      {"[]", "Missing 'usage' field in RawUsageEvent"},
      {R"({"usage":3})", "Missing 'streams' field in RawUsageEvent usage"},
      {R"({"usage":{"streams":null}})", bad_streams},
      {R"({"usage":{"streams":[["s","","","at",1],["s","","","at",-1]]}})", bad_streams},
      {R"({"usage":{"streams":[["s","","","at"]]}})", bad_streams},
      {R"({"usage":{"streams":[{"streamId":"s","durationUs":1}]}})", bad_streams},
  };
  for (const auto& [text, error] : cases) {
    const auto batch = parse_raw_usage(text);
    ASSERT_FALSE(batch) << text;
    // After the prefixes that end in a colon comes the JSON reader's own wording, which isn't
    // pinned here.
    EXPECT_THAT(batch.error().detail, StartsWith(error)) << text;
  }
}

}  // namespace
}  // namespace talvo_sdk::endpoint
