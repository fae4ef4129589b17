// The set-up that all producers share.
#include "telemetry/service/setup.h"

#include <utility>

#include "telemetry/service/telemetry_service.h"

namespace talvo_sdk::telemetry {

TelemetryServiceConfig create_telemetry_config(const services::ServiceTable& services,
                                               types::enums::Environment environment, std::string_view path,
                                               std::string table_name, std::string client_name,
                                               std::filesystem::path config_directory,
                                               HeaderProvider header_provider,
                                               RequestOverride request_override,
                                               std::optional<std::chrono::seconds> max_event_age) {
  return {.url = services.address(services::Service::Events, environment).append(path),
          .table_name = std::move(table_name),
          .client_name = std::move(client_name),
          .storage = {.directory = std::move(config_directory)},
          .max_event_age = max_event_age,
          .header_provider = std::move(header_provider),
          .request_override = std::move(request_override),
          .plain_json = true,
          .environment = environment};
}

std::shared_ptr<TelemetryTrait> wrap_telemetry_service(
    Delivery& delivery, std::shared_ptr<const system_info::SystemInfo> system_info) {
  return std::make_shared<TelemetryService>(delivery, std::move(system_info));
}

TelemetryTrait::Result ensure_initialized(TelemetryTrait& service, const TelemetryServiceConfig& config) {
  if (service.is_initialized()) return {};
  TelemetryTrait::Result result = service.initialize(config);
  return service.is_initialized() ? TelemetryTrait::Result() : result;
}

}  // namespace talvo_sdk::telemetry
