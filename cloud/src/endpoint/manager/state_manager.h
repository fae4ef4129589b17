// Keeps what the services know of the endpoint. It applies each change with what follows from it, queues one
// event that tells the difference, and drives the four that count and report on their own: the counter, the
// reporter of usage, the call manager and the transcript service. state_manager_trait.h tells the operations.
//
//   StateManager manager({runtime, delivery, environment, config_dir, system_info});
//   manager.set_group_settings(settings);
//   manager.update_state(LoggedInStatusChanged{true});
//   manager.handle_endpoint_state_event(R"({"states":{"micEngagedStatus":true}})");
//
// It has two locks. `flow_` is held from an operation's first change to its last queued event, so events are
// stored in the order of the changes. It is released before anything is posted: the account client waits for it
// while no token can be renewed. `inner_mutex_` guards `inner_` and is held for moments, after `flow_`.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "endpoint/calls/call_manager.h"
#include "endpoint/calls/transcript_service.h"
#include "endpoint/events/event_channel.h"
#include "endpoint/metrics/metrics_counter.h"
#include "endpoint/metrics/metrics_reporter.h"
#include "endpoint/metrics/raw_metrics_provider.h"
#include "endpoint/state_manager_trait.h"

namespace talvo_sdk::endpoint {

class StateManager final : public StateManagerTrait {
 public:
  // Touches neither disk nor network.
  explicit StateManager(const ProducerSetup& setup);

  void set_group_settings(const GroupSettings& settings) override;
  void set_bearer_token(const auth_token::JwtToken& token) override;
  bool should_send_telemetry() const override;

  Result update_state(const StateUpdate& update) override;
  Result update_states(const std::vector<StateUpdate>& updates) override;
  Result update_state_synchronously(const StateUpdate& update) override;
  Result send_state_event(const EndpointState& before, bool is_logout) override;
  Result send_state_event_synchronously(const EndpointState& before, bool is_logout) override;
  EndpointState get_current_state() const override;
  bool get_logged_in_status() const override;

  Result handle_endpoint_state_event(std::string_view report) override;
  Result handle_raw_usage_event(std::string_view report) override;
  void handle_screen_lock(bool locked) override;

  Result handle_call_track_event(std::string_view report) override;
  Result publish_transcripts(const types::structs::TranscriptPublishEventData& data) override;
  void drain_active_call(const std::string& call_id, bool synchronous) override;
  void finalize_active_call(bool synchronous) override;

  void set_counter_interval(std::chrono::seconds interval) override;
  void set_call_metrics_interval(std::chrono::seconds interval) override;
  void stop_background_workers() override;
  void restart_background_workers() override;

 private:
  struct InnerState {
    EndpointState state;
    std::optional<GroupSettings> group_settings;  // a logout empties their texts, but they stay
  };
  using StateEvent = Expected<telemetry::RawEvent, EndpointError>;

  // ---- updates.cpp

  Result update(const std::vector<StateUpdate>& updates, bool synchronous);
  void apply_state_updates(const std::vector<StateUpdate>& updates, bool is_logout);
  void tell_counters(const std::vector<StateUpdate>& updates);

  // ---- state_events.cpp

  StateEvent prepare_partial_state_telemetry_event(const EndpointState& before, bool is_logout);
  Result send(const StateEvent& event, bool synchronous);

  // ---- session.cpp

  void handle_login_sequence(const EndpointState& before);
  void begin_logout_sequence();
  void finish_logout_sequence();

  // ---- reporting.cpp

  void start_reporting();
  void stop_raw_reporter();

  // ---- calls.cpp

  void end_call(const Call& call, bool synchronous);
  std::string group_id() const;

  const tasks::Clock& clock_;

  std::mutex flow_;
  bool screen_locked_ = false;  // under flow_

  mutable std::mutex inner_mutex_;
  InnerState inner_;

  const std::shared_ptr<TokenSlot> bearer_token_ = std::make_shared<TokenSlot>();
  EventChannel telemetry_;
  MetricsCounter metrics_counter_;
  CallManager call_manager_;
  RawMetricsPayloadProvider raw_metrics_provider_;
  MetricsReporter raw_reporter_;
  TranscriptService transcript_service_;
};

}  // namespace talvo_sdk::endpoint
