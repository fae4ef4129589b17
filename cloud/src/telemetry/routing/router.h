// Turns what the engine half reports into the events of the older account service.
#pragma once

#include <string_view>

#include "telemetry/service/telemetry_trait.h"
#include "types/enums.h"

namespace talvo_sdk::telemetry {

// Puts a service that isn't initialised into preflight. Any thread may call it.
TelemetryTrait::Result ensure_preflight(TelemetryTrait& telemetry, types::enums::Environment environment);

// Reads the member "data" of the JSON and calls the operation for that type. JSON that lacks what the operation
// needs is a SerializationError, a type without an operation EventTypeNotSupported; nothing is stored then.
//
// A service that isn't initialised is put into preflight first, for that environment. Any thread may call it.
TelemetryTrait::Result route_telemetry_event(TelemetryTrait& telemetry, types::enums::Environment environment,
                                             types::enums::TelemetryEventType event_type,
                                             std::string_view json);

}  // namespace talvo_sdk::telemetry
