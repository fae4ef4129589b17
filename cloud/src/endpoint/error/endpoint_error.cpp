// The texts of endpoint errors.
#include "endpoint/error/endpoint_error.h"

#include <string_view>

#include <fmt/format.h>

#include "utils/json/json.h"

namespace talvo_sdk::endpoint {
namespace {

struct Names {
  std::string_view in_code, in_words;
};

Names names(EndpointError::Kind kind) {
  switch (kind) {
    case EndpointError::StateUpdateFailed:
      return {"StateUpdateFailed", "State update failed"};
    case EndpointError::InvalidStateTransition:
      return {"InvalidStateTransition", "Invalid state transition"};
    case EndpointError::IcpErrorNotFound:
      return {"IcpErrorNotFound", "ICP error not found"};
    case EndpointError::SerializationError:
      return {"SerializationError", "Serialization error"};
    case EndpointError::TelemetryError:
      return {"TelemetryError", "Telemetry error"};
  }
  return {};
}

}  // namespace

std::string EndpointError::text() const {
  return fmt::format("{}: {}", names(kind).in_words, detail);
}

std::string EndpointError::debug() const {
  return fmt::format("{}({})", names(kind).in_code, json::debug(detail));
}

}  // namespace talvo_sdk::endpoint
