// The five events that the event service gets from a logged-in endpoint.
//
//   const auto event = EndpointMetricsEvent::create(clock, settings, metrics);
//   if (event) queue(json::write(*event));
//
// Each is stamped when it is created, in UTC and in the group's time zone. Creating one fails when the system
// doesn't know that zone. Without any zone, state and telemetry events are stamped in UTC alone; the three
// with counters fail.
#pragma once

#include <string>
#include <vector>

#include "endpoint/error/endpoint_error.h"
#include "endpoint/records/counters.h"
#include "endpoint/records/group_settings.h"
#include "endpoint/state/partial_state.h"
#include "utils/json/json.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::endpoint {

// When, and from whom.
struct EventHead {
  std::string event_time;
  std::string event_time_group_tz;
  std::string group_timezone;
  EndpointInfo endpoint;
  EpGroupInfo group;

  void fields(json::Fields& f);
};

struct TelemetryEndpointStateEvent {
  static Expected<TelemetryEndpointStateEvent, EndpointError> create(const tasks::Clock& clock,
                                                                     const GroupSettings& settings,
                                                                     PartialEndpointState states);

  std::string event_type = "ENDPOINT_STATE";
  EventHead head;
  AppInfo app;
  PartialEndpointState states;

  void fields(json::Fields& f);
};

struct EndpointMetricsEvent {
  static Expected<EndpointMetricsEvent, EndpointError> create(const tasks::Clock& clock,
                                                              const GroupSettings& settings,
                                                              const MetricsData& metrics);

  std::string event_type = "ENDPOINT_METRICS";
  EventHead head;
  AppInfo app;
  MetricsData metrics;

  void fields(json::Fields& f);
};

struct SdkEndpointMetricsEvent {
  static Expected<SdkEndpointMetricsEvent, EndpointError> create(const tasks::Clock& clock,
                                                                 const GroupSettings& settings, SdkInfo sdk,
                                                                 std::vector<RawMetric> metrics);

  std::string event_type = "SDK_ENDPOINT_METRICS";
  std::string i_key;  // new for each event: by it the service can tell one that has arrived twice
  EventHead head;
  SdkInfo sdk;
  std::vector<RawMetric> metrics;

  void fields(json::Fields& f);
};

struct EndpointCallCountersEvent {
  // A start that is no RFC 3339 time stands as it is in both places.
  static Expected<EndpointCallCountersEvent, EndpointError> create(const tasks::Clock& clock,
                                                                   const GroupSettings& settings,
                                                                   const CallMetricsData& metrics,
                                                                   const std::string& call_id,
                                                                   const std::string& call_start_time);

  std::string event_type = "ENDPOINT_CALL_COUNTERS";
  EventHead head;
  AppInfo app;
  CallMetricsData metrics;
  std::string call_id;
  std::string call_start_time;
  std::string call_start_time_group_tz;

  void fields(json::Fields& f);
};

struct EndpointTelemetryEventPayload {
  static Expected<EndpointTelemetryEventPayload, EndpointError> create(const tasks::Clock& clock,
                                                                       const GroupSettings& settings,
                                                                       std::string event_name,
                                                                       json::Any device,
                                                                       json::Any properties);

  std::string event_type = "ENDPOINT_TELEMETRY";
  std::string event_name;
  EventHead head;
  AppInfo app;
  json::Any device;
  json::Any properties;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::endpoint
