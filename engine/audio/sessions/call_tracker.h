// Decides what a call is: the time in which tracking is on and some process is active on the microphone.
//
// The callback gets the call's record whenever these processes or the switch change. A record with an end
// time is a call's last; one without an id says that there is no call.
#pragma once

#include <chrono>
#include <functional>

#include "audio/sessions/session_events_handler.h"
#include "talvo/audio_events.h"

namespace talvo {

class CallTracker final : public ISessionEventsHandler {
 public:
  using CallTrackCallback = std::function<void(const CallTrackEventData&)>;

  CallTracker(Dispatcher& dispatcher, std::chrono::milliseconds debounce, CallTrackCallback callback);

  void SetCallTrackingEnabled(bool enabled);
  // For softphones that hold the microphone from one call to the next: the user ends the call, and the next
  // caller's first word begins another.
  void ForceEndCall();
  void OnVadStartDetected();

 private:
  void OnSessionEvent(const AudioSessionDetails& changed) override;
  void NotifyCallTrackEvent();
  void StartCallAndNotify();
  void EndCallAndNotify();
  bool InCall() const { return !call_.call_id.empty(); }

  const CallTrackCallback callback_;
  CallTrackEventData call_;  // between calls it has only the names of the processes
  bool enabled_ = false;
};

}  // namespace talvo
