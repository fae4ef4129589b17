// How a producer of events takes part in each request. Both functions are called just before it goes out, on
// the service's worker or on the thread of a synchronous send, perhaps on both at once.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "telemetry/events/event.h"
#include "utils/http/message.h"

namespace talvo_sdk::telemetry {

// Further headers, such as {"Authorization", "Bearer ..."} with the token of that moment.
using HeaderProvider = std::function<http::Headers()>;

// What is absent stays as the service has it.
struct OverriddenRequest {
  std::optional<std::string> url;
  std::optional<std::string> body;
};
using RequestOverride = std::function<OverriddenRequest(const TelemetryEvent&)>;

}  // namespace talvo_sdk::telemetry
