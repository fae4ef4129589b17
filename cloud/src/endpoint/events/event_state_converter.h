// Turns what the engine half and the host report into the events of "/api/v1/events/telemetry".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "endpoint/state/endpoint_state.h"
#include "types/enums.h"
#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

struct ConvertedEvent {
  std::string name;  // begins in lower case
  json::Any data;    // an object, with the member "properties"
};

// For voice personalisation, frame drops, and custom events that have a name. Nothing for all others, and for a
// text that is no JSON.
std::optional<ConvertedEvent> try_convert_to_event_state(types::enums::TelemetryEventType type,
                                                         std::string_view text);

// Adds to an event's data what the endpoint runs on, and the model of each direction.
void enrich_event_data(json::Any& data, const std::string& app_version, const std::string& app_generation,
                       const EndpointState& state);

}  // namespace talvo_sdk::endpoint
