// The texts of telemetry errors.
#include "telemetry/events/telemetry_error.h"

#include <string_view>

#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

struct Names {
  std::string_view kind, text;
  bool has_detail = true;
};

// In the order of the enumeration.
constexpr Names kNames[] = {
    {"HttpError", "HTTP error: "},
    {"SerializationError", "Serialization error: "},
    {"InitializationError", "Initialization error: "},
    {"ServiceNotInitialized", "Telemetry service not initialized", false},
    {"EventTypeNotSupported", "Event type not supported", false},
};

}  // namespace

std::string TelemetryError::text() const {
  return std::string(kNames[kind].text) + detail;
}

void write_debug(json::DebugText& out, const TelemetryError& error) {
  out.text += kNames[error.kind].kind;
  if (kNames[error.kind].has_detail) out.text += "(" + json::debug(error.detail) + ")";
}

}  // namespace talvo_sdk::telemetry
