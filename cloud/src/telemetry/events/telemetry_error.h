// Why a telemetry service did not do what it was asked.
#pragma once

#include <cstdint>
#include <string>

namespace talvo_sdk::json {
struct DebugText;
}

namespace talvo_sdk::telemetry {

struct TelemetryError {
  enum Kind : std::uint8_t {
    HttpError,
    SerializationError,
    InitializationError,  // also when an event could not be stored
    ServiceNotInitialized,
    EventTypeNotSupported,
  };

  // "Initialization error: Service already initialized"
  std::string text() const;

  Kind kind;
  std::string detail = {};  // of the first three kinds; fit for the log
};

// InitializationError("Service already initialized")
void write_debug(json::DebugText& out, const TelemetryError& error);

}  // namespace talvo_sdk::telemetry
