// The texts of endpoint errors.
#include "endpoint/endpoint_error.h"

#include <string_view>

namespace talvo_sdk::endpoint {
namespace {

std::string_view name(EndpointError::Kind kind) {
  switch (kind) {
    case EndpointError::StateUpdateFailed:
      return "State update failed";
    case EndpointError::InvalidStateTransition:
      return "Invalid state transition";
    case EndpointError::IcpErrorNotFound:
      return "ICP error not found";
    case EndpointError::SerializationError:
      return "Serialization error";
    case EndpointError::TelemetryError:
      return "Telemetry error";
  }
  return "";
}

}  // namespace

std::string EndpointError::text() const {
  return std::string(name(kind)) + ": " + detail;
}

}  // namespace talvo_sdk::endpoint
