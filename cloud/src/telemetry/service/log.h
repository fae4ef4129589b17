// How the files of the telemetry service log and fail.
#pragma once

#include <string>
#include <utility>

#include "telemetry/events/telemetry_error.h"
#include "utils/expected.h"
#include "utils/log/log.h"

namespace talvo_sdk::telemetry {

inline const logging::Logger log("talvo_sdk::telemetry::service", "Telemetry");

inline Unexpected<TelemetryError> not_initialized() {
  return Unexpected<TelemetryError>({TelemetryError::ServiceNotInitialized});
}

// What every failure to start, to redirect or to store is.
inline Unexpected<TelemetryError> initialization_error(std::string text) {
  return Unexpected<TelemetryError>({TelemetryError::InitializationError, std::move(text)});
}

}  // namespace talvo_sdk::telemetry
