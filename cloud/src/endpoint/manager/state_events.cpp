// The event that tells "/api/v1/events/states" what has changed. It is sent also when nothing has.
#include <utility>

#include <fmt/format.h>

#include "endpoint/manager/log.h"
#include "endpoint/manager/state_manager.h"
#include "endpoint/records/events.h"

namespace talvo_sdk::endpoint {
namespace {

Unexpected<EndpointError> logged_failure(std::string_view what, const telemetry::TelemetryError& error) {
  std::string text = fmt::format("{}: {}", what, json::debug(error));
  log.text(logging::Level::Error, text);
  return fail({EndpointError::TelemetryError, std::move(text)});
}

}  // namespace

Result StateManager::send_state_event(const EndpointState& before, bool is_logout) {
  return send(prepare_partial_state_telemetry_event(before, is_logout), false);
}

Result StateManager::send_state_event_synchronously(const EndpointState& before, bool is_logout) {
  return send(prepare_partial_state_telemetry_event(before, is_logout), true);
}

StateManager::StateEvent StateManager::prepare_partial_state_telemetry_event(const EndpointState& before,
                                                                             bool is_logout) {
  std::unique_lock lock(inner_mutex_);
  const InnerState now = inner_;
  lock.unlock();
  if (!now.group_settings) return fail({EndpointError::SerializationError, "Missing group settings"});

  log.debug("Sending partial state with diff (is_logout={})", is_logout);
  const auto event = TelemetryEndpointStateEvent::create(clock_, *now.group_settings,
                                                         PartialEndpointState::between(before, now.state));
  if (!event) return fail(event.error());
  return telemetry::RawEvent{types::enums::TelemetryEventType::EndpointStateEvent, json::write(*event)};
}

Result StateManager::send(const StateEvent& event, bool synchronous) {
  if (!event) return fail(event.error());
  const std::string_view how = synchronous ? " synchronously" : "";
  if (const auto sent = telemetry_.send(*event, synchronous); !sent) {
    return logged_failure(fmt::format("Failed to send endpoint state event{}", how), sent.error());
  }
  log.info("Endpoint state event sent{}", how);
  return {};
}

}  // namespace talvo_sdk::endpoint
