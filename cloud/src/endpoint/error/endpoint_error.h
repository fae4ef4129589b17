// Why the state of the endpoint could not be changed or told.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "utils/expected.h"

namespace talvo_sdk::endpoint {

struct EndpointError {
  enum Kind : std::uint8_t {
    StateUpdateFailed,
    InvalidStateTransition,
    IcpErrorNotFound,
    SerializationError,
    TelemetryError,
  };

  // Telemetry error: no connection
  std::string text() const;
  // TelemetryError("no connection")
  std::string debug() const;

  Kind kind;
  std::string detail;
};

using Result = Expected<void, EndpointError>;

inline Unexpected<EndpointError> fail(EndpointError error) {
  return Unexpected<EndpointError>(std::move(error));
}

}  // namespace talvo_sdk::endpoint
