// The telemetry service of one producer of the endpoint's events, with the configuration that starts it.
//
//   EventChannel channel(setup, token, {.path = "/api/v1/events/states", .table_name = ..., .client_name = ...});
//   return channel.send(telemetry::RawEvent{type, body}, false);
//
// The first event starts the service. `ensure_initialized` does so before, for what earlier runs have left. Any thread
// may use it.
#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "endpoint/events/token_slot.h"
#include "services/services.h"
#include "telemetry/service/delivery.h"
#include "telemetry/service/telemetry_trait.h"
#include "utils/system_info/system_info.h"
#include "utils/tasks/runtime.h"

namespace talvo_sdk::endpoint {

// What all producers of one SDK are made from. The runtime and the Delivery outlive them.
struct ProducerSetup {
  tasks::Runtime& runtime;
  telemetry::Delivery& delivery;
  types::enums::Environment environment;
  std::filesystem::path config_dir;
  std::shared_ptr<const system_info::SystemInfo> system_info;
};

// Where a producer's events go, and where they wait.
struct EventRoute {
  services::Service service = services::Service::Events;
  std::string path;
  std::string table_name;
  std::string client_name;
  telemetry::RequestOverride request_override;
  std::optional<std::chrono::seconds> max_event_age;
  bool is_billed = false;
};

class EventChannel {
 public:
  using Result = telemetry::TelemetryTrait::Result;

  EventChannel(const ProducerSetup& setup, std::shared_ptr<const TokenSlot> token, const EventRoute& route);

  bool is_initialized() const { return service_->is_initialized(); }
  Result ensure_initialized();

  // Success: the event is stored or delivered. A synchronous send posts it first, for up to five seconds.
  Result send(telemetry::TelemetryEvent event, bool synchronous);

  void stop_background_worker(tasks::Clock::Time deadline) { service_->stop_background_worker(deadline); }
  void restart_background_worker() { service_->restart_background_worker(); }

 private:
  const std::stop_token shutdown_;
  const telemetry::TelemetryServiceConfig config_;
  const std::shared_ptr<telemetry::TelemetryTrait> service_;
};

}  // namespace talvo_sdk::endpoint
