// What the account client tells the keeper of the endpoint's live state: who is logged in, with which token
// to report, and how often.
//
// Calls come from several threads at once, and sometimes with a lock of the account client held: they never
// call back into it.
#pragma once

#include <chrono>

#include "endpoint/error/endpoint_error.h"
#include "endpoint/records/group_settings.h"
#include "endpoint/state/state_update.h"
#include "utils/auth_token/auth_token.h"
#include "utils/expected.h"

namespace talvo_sdk::endpoint {

class StateManagerTrait {
 public:
  virtual ~StateManagerTrait() = default;

  virtual void set_group_settings(const GroupSettings& settings) = 0;
  // Takes the place of the settings' token.
  virtual void set_bearer_token(const auth_token::JwtToken& token) = 0;
  virtual Expected<void, EndpointError> update_state(const StateUpdate& update) = 0;

  // How often usage is reported, and the figures of a call.
  virtual void set_counter_interval(std::chrono::seconds interval) = 0;
  virtual void set_call_metrics_interval(std::chrono::seconds interval) = 0;

  virtual void restart_background_workers() = 0;
  virtual void stop_background_workers() = 0;

  // Ends a call in progress as if it had ended now. `synchronously`: its last report is sent on return.
  virtual void finalize_active_call(bool synchronously) = 0;
};

// Keeps nothing and reports nothing.
class NoStateManager final : public StateManagerTrait {
 public:
  void set_group_settings(const GroupSettings&) override {}
  void set_bearer_token(const auth_token::JwtToken&) override {}
  Expected<void, EndpointError> update_state(const StateUpdate&) override { return {}; }
  void set_counter_interval(std::chrono::seconds) override {}
  void set_call_metrics_interval(std::chrono::seconds) override {}
  void restart_background_workers() override {}
  void stop_background_workers() override {}
  void finalize_active_call(bool) override {}
};

}  // namespace talvo_sdk::endpoint
