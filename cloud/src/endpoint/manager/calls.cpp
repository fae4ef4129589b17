// Calls: their start and end become state, their words a transcript, and their drain closes both.
#include <fmt/format.h>

#include "endpoint/manager/log.h"
#include "endpoint/manager/state_manager.h"
#include "utils/json/json.h"
#include "utils/time_utils/time_utils.h"

namespace talvo_sdk::endpoint {
namespace {

StateUpdate to_update(const CallManager::CallChange& change) {
  return CallStatusChanged{CallStatus{change.call_id, change.started}};
}

}  // namespace

Result StateManager::handle_call_track_event(std::string_view report) {
  const auto change = call_manager_.on_call_track_event(report);
  if (!change) {
    log.warn("Call track event: {}", change.error());
    return fail({EndpointError::SerializationError, change.error()});
  }
  if (!*change) return {};
  Result told = update_state(to_update(**change));
  if ((*change)->is_complete) drain_active_call((*change)->call_id, /*synchronous=*/false);
  return told;
}

Result StateManager::publish_transcripts(const types::structs::TranscriptPublishEventData& data) {
  call_manager_.update_talk_duration(data);
  return transcript_service_.publish_transcripts(group_id(), data);
}

void StateManager::drain_active_call(const std::string& call_id, bool synchronous) {
  call_manager_.flush_metric_snapshot(call_id, synchronous);
  const Result published = transcript_service_.publish_drain_marker(call_id, group_id(), synchronous);
  if (!published) log.warn("Failed to publish transcript drain marker: {}", published.error().debug());
}

// A drain that came later would find nobody logged in, or the next user.
void StateManager::finalize_active_call(bool synchronous) {
  if (const std::optional<Call> call = call_manager_.active_call()) end_call(*call, synchronous);
  for (const std::string& call_id : call_manager_.ended_calls()) drain_active_call(call_id, synchronous);
}

// As if the engine half had reported it.
void StateManager::end_call(const Call& call, bool synchronous) {
  log.info("Finalizing active call: call_id={}, synchronous={}", call.id, synchronous);
  const types::structs::CallTrackEventData end{call.id, call.start_time,
                                               time_utils::current_utc_iso8601_millis(clock_)};
  const auto change = call_manager_.on_call_track_event(fmt::format(R"({{"data":{}}})", json::write(end)));
  if (!change) return log.warn("Failed to apply synthetic call-end: {}", change.error());
  if (!*change) return;
  if (const Result sent = update({to_update(**change)}, synchronous); !sent) {
    log.warn("Failed to publish synthetic call-end state event: {}", sent.error().debug());
  }
}

// Empty while nobody is logged in.
std::string StateManager::group_id() const {
  const std::lock_guard lock(inner_mutex_);
  return inner_.group_settings ? inner_.group_settings->group.id : "";
}

}  // namespace talvo_sdk::endpoint
