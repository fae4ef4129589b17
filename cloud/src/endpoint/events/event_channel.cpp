// Sets a telemetry service up for a route, and hands it events.
#include "endpoint/events/event_channel.h"

#include <utility>

#include "telemetry/service/setup.h"

namespace talvo_sdk::endpoint {
namespace {

telemetry::TelemetryServiceConfig config_for(const ProducerSetup& setup,
                                             std::shared_ptr<const TokenSlot> token,
                                             const EventRoute& route) {
  const services::ServiceTable& services = setup.delivery.services();
  auto config = telemetry::create_telemetry_config(
      services, setup.environment, route.path, route.table_name, route.client_name, setup.config_dir,
      create_bearer_token_header_provider(std::move(token)), route.request_override, route.max_event_age);
  config.url = services.address(route.service, setup.environment) + route.path;
  config.needs_token = true;
  config.is_billed = route.is_billed;
  return config;
}

}  // namespace

EventChannel::EventChannel(const ProducerSetup& setup, std::shared_ptr<const TokenSlot> token,
                           const EventRoute& route)
    : shutdown_(setup.runtime.shutdown_token()),
      config_(config_for(setup, std::move(token), route)),
      service_(telemetry::wrap_telemetry_service(setup.delivery, setup.system_info)) {}

EventChannel::Result EventChannel::ensure_initialized() {
  return telemetry::ensure_initialized(*service_, config_);
}

EventChannel::Result EventChannel::send(telemetry::TelemetryEvent event, bool synchronous) {
  if (Result ready = ensure_initialized(); !ready) return ready;
  if (synchronous) return service_->send_event_synchronously(std::move(event), shutdown_);
  return service_->enqueue_event(std::move(event));
}

}  // namespace talvo_sdk::endpoint
