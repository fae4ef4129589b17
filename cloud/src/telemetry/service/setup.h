// How a producer of events comes by its telemetry service:
//
//   config_ = create_telemetry_config(delivery.services(), environment, "/api/v1/events/states",
//                                     "endpoint_state_events", "endpoint_state_service", config_dir, headers);
//   service_ = wrap_telemetry_service(delivery, system_info);  // touches neither disk nor network
//   ...
//   if (auto ready = ensure_initialized(*service_, config_); !ready) return ready;
//   return service_->send_raw_event(TelemetryEventType::EndpointStateEvent, json::write(event));
#pragma once

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "services/services.h"
#include "telemetry/service/delivery.h"
#include "telemetry/service/telemetry_trait.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::telemetry {

// For plain JSON to that path of the event service, by way of that table in the directory's database.
TelemetryServiceConfig create_telemetry_config(const services::ServiceTable& services,
                                               types::enums::Environment environment, std::string_view path,
                                               std::string table_name, std::string client_name,
                                               std::filesystem::path config_directory,
                                               HeaderProvider header_provider,
                                               RequestOverride request_override = {},
                                               std::optional<std::chrono::seconds> max_event_age = {});

// A new service, not yet initialised, in the handle that its owner keeps. It needs no lock around it.
std::shared_ptr<TelemetryTrait> wrap_telemetry_service(
    Delivery& delivery, std::shared_ptr<const system_info::SystemInfo> system_info);

// Succeeds when the service is initialised afterwards, by this call or by another. The owner keeps its
// configuration, so that after a failure the next call tries again.
TelemetryTrait::Result ensure_initialized(TelemetryTrait& service, const TelemetryServiceConfig& config);

}  // namespace talvo_sdk::telemetry
