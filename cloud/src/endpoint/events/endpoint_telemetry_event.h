// Sends converted events (event_state_converter.h) to "/api/v1/events/telemetry", each with its sender and
// with what the endpoint runs on. The account client owns it.
//
// Any thread may use it. No operation waits for the network.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "endpoint/error/endpoint_error.h"
#include "endpoint/events/event_channel.h"
#include "endpoint/records/group_settings.h"
#include "endpoint/state/endpoint_state.h"
#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

class EndpointTelemetryEvent {
 public:
  // Touches neither disk nor network.
  explicit EndpointTelemetryEvent(const ProducerSetup& setup);

  // The first ones also start the telemetry service, which posts what earlier runs have left.
  void set_group_settings(const GroupSettings& settings);
  void set_bearer_token(const auth_token::JwtToken& token);
  void restart_background_worker();

  // Before the first settings the event is dropped, and that is a success.
  Result send_converted_event(const std::string& name, json::Any data, const std::string& app_version,
                              const EndpointState& state);

 private:
  Expected<std::string, EndpointError> build_json(const std::string& name, json::Any data,
                                                  const GroupSettings& settings,
                                                  const std::string& app_version,
                                                  const EndpointState& state) const;

  const tasks::Clock& clock_;
  const std::string app_generation_;
  const std::shared_ptr<TokenSlot> token_ = std::make_shared<TokenSlot>();
  EventChannel channel_;

  std::mutex mutex_;  // guards the settings
  std::optional<GroupSettings> group_settings_;
};

}  // namespace talvo_sdk::endpoint
