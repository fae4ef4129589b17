// What the account client asks of the keeper of the endpoint's live state: the client tells it who is logged in and
// what the engine half reports, and it tells the services.
//
// Calls come from several threads at once, and sometimes with a lock of the account client held: they never
// call back into it. Only those that say so wait for the network, for up to five seconds a post, and none does
// once the SDK's end has begun.
#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "endpoint/error/endpoint_error.h"
#include "endpoint/records/group_settings.h"
#include "endpoint/state/state_update.h"
#include "types/calls.h"
#include "utils/auth_token/auth_token.h"

namespace talvo_sdk::endpoint {

class StateManagerTrait {
 public:
  virtual ~StateManagerTrait() = default;

  // ---- Who reports

  virtual void set_group_settings(const GroupSettings& settings) = 0;
  // Takes the place of the settings' token.
  virtual void set_bearer_token(const auth_token::JwtToken& token) = 0;
  // Whether there have been settings. Until then the state changes without an event.
  virtual bool should_send_telemetry() const = 0;

  // ---- The state. Each call makes one event. The error is the event's: the change is made in any case.
  // A logout posts the user's last counters and usage.

  virtual Result update_state(const StateUpdate& update) = 0;
  virtual Result update_states(const std::vector<StateUpdate>& updates) = 0;
  // Posts the event.
  virtual Result update_state_synchronously(const StateUpdate& update) = 0;

  // An event with what has changed since `before`. The second one posts it.
  virtual Result send_state_event(const EndpointState& before, bool is_logout) = 0;
  virtual Result send_state_event_synchronously(const EndpointState& before, bool is_logout) = 0;

  virtual EndpointState get_current_state() const = 0;
  virtual bool get_logged_in_status() const = 0;

  // ---- Reports of the engine half. One that can't be read changes nothing.

  virtual Result handle_endpoint_state_event(std::string_view report) = 0;
  // Touches only memory. The sound is billed to whoever is logged in at this moment, or to nobody.
  virtual Result handle_raw_usage_event(std::string_view report) = 0;
  // A lock posts counters and usage. There are no further reports of them until the unlock or the next login.
  virtual void handle_screen_lock(bool locked) = 0;

  // ---- Calls. `synchronous`: their events are posted.

  virtual Result handle_call_track_event(std::string_view report) = 0;
  virtual Result publish_transcripts(const types::structs::TranscriptPublishEventData& data) = 0;
  // All that was said in the call has been published: sends its last counters and closes its transcript.
  virtual void drain_active_call(const std::string& call_id, bool synchronous) = 0;
  // Ends a call that goes on as if it had ended now, and drains every call that has ended.
  virtual void finalize_active_call(bool synchronous) = 0;

  // ---- Reporting

  // How often usage is reported, and the figures of a call.
  virtual void set_counter_interval(std::chrono::seconds interval) = 0;
  virtual void set_call_metrics_interval(std::chrono::seconds interval) = 0;

  // Ends the periodic reports and posts the usage that is left. State events, counters and transcripts are still
  // stored, but wait for the restart.
  virtual void stop_background_workers() = 0;
  virtual void restart_background_workers() = 0;
};

}  // namespace talvo_sdk::endpoint
