// Where the telemetry of a workspace goes.
#pragma once

#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>

#include "user/v2/api_client.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::user::v2 {

struct TelemetryConfig {
  std::string workspace_id;
  std::string url;
  std::string instrumentation_id;
  std::string region;

  void fields(json::Fields& f);
};

// Asks the service again and again, at last once a minute, until `take` returns true for its answer. After a
// stop nothing is taken.
void fetch_telemetry_config(const ApiClient& api, std::int32_t workspace_id,
                            const std::function<bool(const TelemetryConfig&)>& take, tasks::Clock& clock,
                            const std::stop_token& stop);

}  // namespace talvo_sdk::user::v2
