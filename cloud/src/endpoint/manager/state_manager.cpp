// The state manager's construction, and the questions that it answers.
#include "endpoint/manager/state_manager.h"

namespace talvo_sdk::endpoint {
namespace {

// The customer is billed by usage, so it waits for its delivery for as good as ever: ten years.
constexpr std::chrono::seconds kMaxUsageAge{315'360'000};

HardwareState hardware_of(const system_info::SystemInfo& host) {
  return {.os = host.operating_system.name + " " + host.operating_system.version,
          .processor = host.cpu.model,
          .machine_id = host.machine.name};
}

}  // namespace

StateManager::StateManager(const ProducerSetup& setup)
    : clock_(setup.runtime.clock()),
      inner_{.state = {.hardware_state = hardware_of(*setup.system_info)}},
      telemetry_(setup, bearer_token_,
                 {.path = "/api/v1/events/states",
                  .table_name = "endpoint_state_events",
                  .client_name = "endpoint_state_service"}),
      metrics_counter_(setup, bearer_token_),
      call_manager_(setup),
      raw_metrics_provider_(clock_, {"linux", setup.system_info->app_version.to_string()}),
      raw_reporter_(setup, "RawMetrics",
                    {.path = "/api/v1/events/sdk/counter",
                     .table_name = "sdk_metrics_events",
                     .client_name = "sdk_metrics_counter",
                     .max_event_age = kMaxUsageAge,
                     .is_billed = true},
                    types::enums::TelemetryEventType::EndpointMetricsEvent, raw_metrics_provider_),
      transcript_service_(setup, bearer_token_) {}

EndpointState StateManager::get_current_state() const {
  const std::lock_guard lock(inner_mutex_);
  return inner_.state;
}

bool StateManager::get_logged_in_status() const {
  const std::lock_guard lock(inner_mutex_);
  return inner_.state.logged_in_status;
}

bool StateManager::should_send_telemetry() const {
  const std::lock_guard lock(inner_mutex_);
  return inner_.group_settings.has_value();
}

}  // namespace talvo_sdk::endpoint
