// Why the state of the endpoint could not be changed or told.
#pragma once

#include <cstdint>
#include <string>

namespace talvo_sdk::endpoint {

struct EndpointError {
  enum Kind : std::uint8_t {
    StateUpdateFailed,
    InvalidStateTransition,
    IcpErrorNotFound,
    SerializationError,
    TelemetryError,
  };

  // "Telemetry error: no connection"
  std::string text() const;

  Kind kind;
  std::string detail;
};

}  // namespace talvo_sdk::endpoint
