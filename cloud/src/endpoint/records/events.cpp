// The time stamps and the fields of the endpoint's events.
#include "endpoint/records/events.h"

#include <chrono>
#include <utility>

#include <fmt/format.h>

#include "utils/log/log.h"
#include "utils/text/times.h"
#include "utils/text/uuid.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

// Builds the endpoint's events and names their JSON fields. Each create first makes a head from
// the clock and the group settings, and passes on the error if that fails; only then does it fill
// in the rest. Which helper it calls decides what an empty time zone means: head_in_zone_or_utc
// accepts it, head_in_zone leaves it to the zone lookup. The finished event is a plain value that
// keeps its time stamps however late it is written.
const logging::Logger log("talvo_sdk::endpoint", "EndpointState");

// Both texts come from the same instant, so they can't disagree about the moment. The caller has
// to supply an offset that holds at that instant.
EventHead head_at(times::Instant now, std::chrono::minutes offset, const GroupSettings& settings) {
  return {.event_time = times::to_text(now, {.fraction = times::Fraction::Milliseconds}),
          .event_time_group_tz = times::to_text(now, {.offset = offset, .numeric_zero = true}),
          .group_timezone = settings.group_timezone,
          .endpoint = settings.endpoint,
          .group = settings.group};
}

Expected<EventHead, EndpointError> head_in_zone(const tasks::Clock& clock, const GroupSettings& settings) {
  const auto now = times::Instant::from(clock.wall_now());
  // The offset is looked up for this instant because it can change within a year. Europe/Berlin
  // gives 120 minutes in July and 60 in January, so 10:00 UTC becomes 12:00 or 11:00.
  const auto offset = times::utc_offset(settings.group_timezone, now);
  if (offset) return head_at(now, *offset, settings);
  return fail({EndpointError::SerializationError,
               fmt::format("Invalid timezone '{}': {}", settings.group_timezone, offset.error())});
}

Expected<EventHead, EndpointError> head_in_zone_or_utc(const tasks::Clock& clock,
                                                       const GroupSettings& settings) {
  if (settings.group_timezone.empty()) {
    log.warn("Empty timezone name, falling back to UTC");
    // The empty braces are an offset of zero minutes. The head still carries the empty zone name,
    // so the event doesn't claim that its group is in UTC.
    return head_at(times::Instant::from(clock.wall_now()), {}, settings);
  }
  if (auto head = head_in_zone(clock, settings)) return head;
  // A name that is set but unknown doesn't fall back to UTC, as that would stamp the event with a
  // wrong local time. This text replaces the one from head_in_zone, without the reason for the
  // failure.
  return fail({EndpointError::SerializationError, "Invalid timezone name: " + settings.group_timezone});
}

}  // namespace

void EventHead::fields(json::Fields& f) {
  f.required("eventTime", event_time);
  f.required("eventTimeGroupTz", event_time_group_tz);
  f.required("groupTimezone", group_timezone);
  f.required("endpoint", endpoint);
  f.required("group", group);
}

// ---- The state

Expected<TelemetryEndpointStateEvent, EndpointError> TelemetryEndpointStateEvent::create(
    const tasks::Clock& clock, const GroupSettings& settings, PartialEndpointState states) {
  auto head = head_in_zone_or_utc(clock, settings);
  if (!head) return fail(head.error());
  // event_type isn't set here and so keeps the text given in the struct. The same goes for the
  // other events.
  return TelemetryEndpointStateEvent{
      .head = std::move(*head), .app = settings.app, .states = std::move(states)};
}

void TelemetryEndpointStateEvent::fields(json::Fields& f) {
  f.required("eventType", event_type);
  f.embedded("head", head);
  f.required("app", app);
  f.required("states", states);
}

// ---- Counters

Expected<EndpointMetricsEvent, EndpointError> EndpointMetricsEvent::create(const tasks::Clock& clock,
                                                                           const GroupSettings& settings,
                                                                           const MetricsData& metrics) {
  // Without a usable zone there is no event at all. The caller still has the metrics, which were
  // only read.
  auto head = head_in_zone(clock, settings);
  if (!head) return fail(head.error());
  return EndpointMetricsEvent{.head = std::move(*head), .app = settings.app, .metrics = metrics};
}

void EndpointMetricsEvent::fields(json::Fields& f) {
  f.required("eventType", event_type);
  f.embedded("head", head);
  f.required("app", app);
  f.required("metrics", metrics);
}

Expected<SdkEndpointMetricsEvent, EndpointError> SdkEndpointMetricsEvent::create(
    const tasks::Clock& clock, const GroupSettings& settings, SdkInfo sdk, std::vector<RawMetric> metrics) {
  auto head = head_in_zone(clock, settings);
  if (!head) return fail(head.error());
  // The key is drawn at creation, so it belongs to this one event. To repeat an event under the
  // same key, send the text already written; creating it again draws another. The sender is named
  // by sdk here, and settings.app stays out.
  return SdkEndpointMetricsEvent{.i_key = text::new_uuid(),
                                 .head = std::move(*head),
                                 .sdk = std::move(sdk),
                                 .metrics = std::move(metrics)};
}

void SdkEndpointMetricsEvent::fields(json::Fields& f) {
  f.required("eventType", event_type);
  f.required("iKey", i_key);
  f.embedded("head", head);
  f.required("sdk", sdk);
  f.required("metrics", metrics);
}

Expected<EndpointCallCountersEvent, EndpointError> EndpointCallCountersEvent::create(
    const tasks::Clock& clock, const GroupSettings& settings, const CallMetricsData& metrics,
    const std::string& call_id, const std::string& call_start_time) {
  auto head = head_in_zone(clock, settings);
  if (!head) return fail(head.error());
  // A start that can't be converted doesn't cost the event, unlike a bad zone above. value_or then
  // puts the given text in the second field too: "soon" would be sent as "soon" twice.
  const auto start_in_zone = time_utils::utc_rfc3339_to_group_tz(call_start_time, settings.group_timezone);
  return EndpointCallCountersEvent{.head = std::move(*head),
                                   .app = settings.app,
                                   .metrics = metrics,
                                   .call_id = call_id,
                                   .call_start_time = call_start_time,
                                   .call_start_time_group_tz = start_in_zone.value_or(call_start_time)};
}

void EndpointCallCountersEvent::fields(json::Fields& f) {
  f.required("eventType", event_type);
  f.embedded("head", head);
  f.required("app", app);
  f.required("metrics", metrics);
  f.required("callId", call_id);
  f.required("callStartTime", call_start_time);
  f.required("callStartTimeGroupTz", call_start_time_group_tz);
}

// ---- Whatever else happens at the endpoint

Expected<EndpointTelemetryEventPayload, EndpointError> EndpointTelemetryEventPayload::create(
    const tasks::Clock& clock, const GroupSettings& settings, std::string event_name, json::Any device,
    json::Any properties) {
  // An empty zone is accepted here, as for state events. The name, device and properties are
  // handed over as they came, without a check of their content.
  auto head = head_in_zone_or_utc(clock, settings);
  if (!head) return fail(head.error());
  return EndpointTelemetryEventPayload{.event_name = std::move(event_name),
                                       .head = std::move(*head),
                                       .app = settings.app,
                                       .device = std::move(device),
                                       .properties = std::move(properties)};
}

void EndpointTelemetryEventPayload::fields(json::Fields& f) {
  f.required("eventType", event_type);
  f.required("eventName", event_name);
  f.embedded("head", head);
  f.required("app", app);
  f.required("device", device);
  f.required("properties", properties);
}

}  // namespace talvo_sdk::endpoint
