// From a converted event to its body in the store.
#include "endpoint/events/endpoint_telemetry_event.h"

#include <utility>

#include "endpoint/events/event_state_converter.h"
#include "endpoint/records/events.h"
#include "utils/log/log.h"

namespace talvo_sdk::endpoint {
namespace {

using types::enums::TelemetryEventType;

const logging::Logger log("talvo_sdk::endpoint", "EndpointTelemetryEvent");

// A custom event keeps the name that it came with.
std::string event_name(std::string name, const json::Any& data) {
  if (data.contains("name") && data["name"].is_string()) return data["name"].get<std::string>();
  if (name[0] >= 'a' && name[0] <= 'z') name[0] -= 'a' - 'A';
  return name;
}

}  // namespace

EndpointTelemetryEvent::EndpointTelemetryEvent(const ProducerSetup& setup)
    : clock_(setup.runtime.clock()),
      app_generation_(setup.system_info->app_generation),
      channel_(setup, token_,
               {.path = "/api/v1/events/telemetry",
                .table_name = "endpoint_telemetry_events",
                .client_name = "endpoint_telemetry_event"}) {}

void EndpointTelemetryEvent::set_group_settings(const GroupSettings& settings) {
  if (const auto taken = token_->set_text(settings.bearer_token); !taken) {
    log.error("Failed to parse bearer token from group settings as JWT: {}", taken.error());
  }
  {
    const std::lock_guard lock(mutex_);
    group_settings_ = settings;
  }
  if (const auto ready = channel_.ensure_initialized(); !ready) {
    log.error("Failed to initialize telemetry: {}", ready.error().text());
  }
}

void EndpointTelemetryEvent::set_bearer_token(const auth_token::JwtToken& token) {
  token_->set(token);
}

void EndpointTelemetryEvent::restart_background_worker() {
  if (channel_.is_initialized()) channel_.restart_background_worker();
}

Result EndpointTelemetryEvent::send_converted_event(const std::string& name, json::Any data,
                                                    const std::string& app_version,
                                                    const EndpointState& state) {
  if (log.passes(logging::Level::Debug)) {
    log.debug("Sending converted event '{}' with data: <{} bytes>", name, json::write(data).size());
  }
  std::unique_lock lock(mutex_);
  const std::optional<GroupSettings> settings = group_settings_;
  lock.unlock();
  if (!settings) {
    log.debug("Skipping event '{}' (no group settings)", name);
    return {};
  }

  auto body = build_json(name, std::move(data), *settings, app_version, state);
  if (!body) return fail(body.error());
  const auto sent =
      channel_.send(telemetry::RawEvent{TelemetryEventType::CustomEvent, std::move(*body)}, false);
  if (!sent) {
    log.error("Failed to send event '{}': {}", name, json::debug(sent.error()));
    return fail({EndpointError::TelemetryError, sent.error().text()});
  }
  log.info("Event '{}' sent", name);
  return {};
}

// What is left of the data without its name and its properties describes the device.
Expected<std::string, EndpointError> EndpointTelemetryEvent::build_json(const std::string& name,
                                                                        json::Any data,
                                                                        const GroupSettings& settings,
                                                                        const std::string& app_version,
                                                                        const EndpointState& state) const {
  enrich_event_data(data, app_version, app_generation_, state);
  std::string full_name = event_name(name, data);
  json::Any properties = data.value("properties", json::Any::object());
  for (const char* key : {"properties", "state", "name"}) data.erase(key);

  const auto payload = EndpointTelemetryEventPayload::create(clock_, settings, std::move(full_name),
                                                             std::move(data), std::move(properties));
  if (!payload) return fail(payload.error());
  return json::write(*payload);
}

}  // namespace talvo_sdk::endpoint
