// The one way that every change of the state takes.
#include <algorithm>

#include "endpoint/manager/log.h"
#include "endpoint/manager/state_manager.h"
#include "endpoint/state/exclusivity.h"
#include "endpoint/state/partial_state.h"
#include "endpoint/state/report.h"

namespace talvo_sdk::endpoint {
namespace {

bool sets_logged_in(const std::vector<StateUpdate>& updates, bool to) {
  return std::ranges::any_of(
      updates, [to](const StateUpdate& update) { return switched<LoggedInStatusChanged>(update) == to; });
}

}  // namespace

Result StateManager::update_state(const StateUpdate& change) {
  return update({change}, false);
}

Result StateManager::update_states(const std::vector<StateUpdate>& updates) {
  return update(updates, false);
}

Result StateManager::update_state_synchronously(const StateUpdate& change) {
  return update({change}, true);
}

Result StateManager::handle_endpoint_state_event(std::string_view report) {
  const auto states = read_report<PartialEndpointState>(report, "states");
  if (!states) return fail({EndpointError::SerializationError, states.error()});
  const std::vector<StateUpdate> updates = states->to_updates();
  if (updates.empty()) {
    log.debug("No state updates found in EndpointStateEvent");
    return {};
  }
  log.info("Processing {} state updates from EndpointStateEvent", updates.size());
  return update_states(updates);
}

// A logout is finished also when its event fails, or the next user would inherit the usage.
Result StateManager::update(const std::vector<StateUpdate>& updates, bool synchronous) {
  const bool is_logout = sets_logged_in(updates, false);
  std::optional<StateEvent> event;
  Result sent;

  std::unique_lock flow(flow_);
  const EndpointState before = get_current_state();
  apply_state_updates(updates, is_logout);
  if (sets_logged_in(updates, true)) handle_login_sequence(before);
  if (should_send_telemetry()) event = prepare_partial_state_telemetry_event(before, is_logout);
  if (event && !synchronous) sent = send(*event, false);
  if (is_logout) begin_logout_sequence();
  flow.unlock();

  if (event && synchronous) sent = send(*event, true);
  if (is_logout) finish_logout_sequence();
  return sent;
}

void StateManager::apply_state_updates(const std::vector<StateUpdate>& updates, bool is_logout) {
  std::vector<StateUpdate> applied;
  {
    const std::lock_guard lock(inner_mutex_);
    for (const StateUpdate& update : updates) {
      std::vector<StateUpdate> steps = get_mutual_exclusivity_updates(update, inner_.state);
      steps.insert(steps.begin(), update);
      for (const StateUpdate& step : steps) apply_update(inner_.state, step);
      applied.insert(applied.end(), steps.begin(), steps.end());
    }
    if (is_logout) reset_engagement_flags(inner_.state);
  }
  if (is_logout) log.debug("Reset all engagement flags after logged_in_status became false");
  tell_counters(applied);
}

// They keep flags of their own, which match the state only if they hear every update, in its order.
void StateManager::tell_counters(const std::vector<StateUpdate>& updates) {
  for (const StateUpdate& update : updates) {
    metrics_counter_.update_latest_state(update);
    call_manager_.on_state_update(update);
  }
}

}  // namespace talvo_sdk::endpoint
