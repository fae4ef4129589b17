// What a MetricsReporter asks of the keeper of the figures that it reports.
//
// The two operations come in pairs, one pair at a time and with the same `now`, in seconds since 1970. Without
// a payload, or when it could not be sent, the second one stays out.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "endpoint/error/endpoint_error.h"
#include "endpoint/records/group_settings.h"

namespace talvo_sdk::endpoint {

class MetricsPayloadProviderTrait {
 public:
  using Payload = Expected<std::optional<std::string>, EndpointError>;

  virtual ~MetricsPayloadProviderTrait() = default;

  // The body of an event, or none when there is nothing to report.
  virtual Payload prepare_payload(const std::optional<GroupSettings>& settings, std::uint64_t now) = 0;
  // That event is stored or delivered: forgets what it holds, and nothing that has come since.
  virtual void reset_window(std::uint64_t now) = 0;
};

}  // namespace talvo_sdk::endpoint
