// Begins and ends calls, and tells of both.
#include "audio/sessions/call_tracker.h"

#include <utility>

#include "common/log.h"
#include "common/time.h"
#include "common/uuid.h"

namespace talvo {

// Follows the processes that are active on the microphone and makes a call of them. A session
// event or a change of the setting leads to NotifyCallTrackEvent, which starts or continues the
// call while tracking is enabled and some process is there, and otherwise ends it. The process
// names in call_ outlive the call, so that a later event can start another from them.
CallTracker::CallTracker(Dispatcher& dispatcher, std::chrono::milliseconds debounce,
                         CallTrackCallback callback)
    : ISessionEventsHandler(dispatcher, debounce), callback_(std::move(callback)) {}

void CallTracker::SetCallTrackingEnabled(bool enabled) {
  if (enabled == enabled_) return;
  Log().info("CallTracker: call tracking enabled {} -> {}", enabled_, enabled);
  enabled_ = enabled;
  // Enabling starts a call at once if processes are already active; disabling ends the one that
  // runs.
  NotifyCallTrackEvent();
}

void CallTracker::ForceEndCall() {
  if (!InCall()) return Log().debug("CallTracker::ForceEndCall: no active call");
  Log().info("CallTracker::ForceEndCall: forcing call end");
  // The names and the setting stay as they are, so the next microphone event or detected voice can
  // start a new call with a new id.
  EndCallAndNotify();
}

void CallTracker::OnVadStartDetected() {
  if (InCall()) {
    Log().debug("CallTracker::OnVadStartDetected: call already active ({}), ignoring", call_.call_id);
  } else if (!enabled_) {
    Log().debug("CallTracker::OnVadStartDetected: call tracking disabled, ignoring");
  } else if (call_.process_names.empty()) {
    Log().debug("CallTracker::OnVadStartDetected: no active mic processes, ignoring");
  } else {
    Log().info("CallTracker::OnVadStartDetected: VAD start detected -- restarting call (process count: {})",
               call_.process_names.size());
    NotifyCallTrackEvent();
  }
}

void CallTracker::OnSessionEvent(const AudioSessionDetails& changed) {
  if (!changed.is_mic) return;
  // Rebuilt from the active processes instead of adjusted, so one that has gone does not linger.
  call_.process_names.clear();
  for (const auto& [id, process] : GetActiveProcesses(true))
    call_.process_names.push_back(process.process_name);
  Log().debug("CallTracker: isMic:{} state:{} processId:{} processName:{}", changed.is_mic,
              GetEnumName(changed.state), changed.process_id, changed.process_name);
  NotifyCallTrackEvent();
}

void CallTracker::NotifyCallTrackEvent() {
  Log().info("CallTracker::NotifyCallTrackEvent: call tracking enabled: {}, process count: {}", enabled_,
             call_.process_names.size());
  if (enabled_ && !call_.process_names.empty()) {
    StartCallAndNotify();
  } else {
    EndCallAndNotify();
  }
}

void CallTracker::StartCallAndNotify() {
  if (!InCall()) {
    // The names are copied into the new value before it replaces the old, so they survive the
    // assignment.
    call_ = {.call_id = uuid_v4(), .start_time = Time::utc_now(), .process_names = call_.process_names};
    Log().info("CallTracker: call started, call_id: {}, start_time: {}", call_.call_id, call_.start_time);
  }
  // Runs for a call already under way too; that is how a change of its processes is told, under
  // the same id.
  if (callback_) callback_(call_);
}

// The call is over before the callback runs, whatever that does.
void CallTracker::EndCallAndNotify() {
  CallTrackEventData ended = std::exchange(call_, {.process_names = call_.process_names});
  // Without a call the id is empty and no end time is set, but the callback still runs, for
  // instance when a process appears while tracking is disabled.
  if (!ended.call_id.empty()) {
    ended.end_time = Time::utc_now();
    Log().info("CallTracker: call ended, call_id: {}, end_time: {}", ended.call_id, ended.end_time);
  }
  if (callback_) callback_(ended);
}

}  // namespace talvo
