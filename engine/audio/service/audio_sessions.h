// The four handlers that hear of every audio session.
//
// They hear in the order in which they stand here, so that the callbacks of the later ones find
// IsDeviceActive() up to date.
#pragma once

#include <array>

#include "audio/sessions/aec_eligibility_tracker.h"
#include "audio/sessions/call_tracker.h"
#include "audio/sessions/session_delays.h"
#include "audio/sessions/stream_pause_handler.h"

namespace talvo {

class AudioSessions {
 public:
  // Each may be empty.
  struct Callbacks {
    StreamPauseHandler::PauseCallback pause;
    CallTracker::CallTrackCallback call_track;
    ISessionEventsHandler::SessionCallback session;
  };

  AudioSessions(Dispatcher& dispatcher, const SessionDelays& delays, const Callbacks& callbacks)
      : pauses_(dispatcher, delays, callbacks.pause),
        calls_(dispatcher, delays.debounce, callbacks.call_track),
        echo_(dispatcher, delays.debounce),
        reports_(dispatcher, delays.debounce, callbacks.session) {}

  void HandleSessionEvent(const AudioSessionDetails& report) {
    for (ISessionEventsHandler* handler : Handlers()) handler->HandleSessionEvent(report);
  }
  void Clear() {
    for (ISessionEventsHandler* handler : Handlers()) handler->Clear();
  }

  // Whether some process is active in the direction. Any thread may ask.
  bool IsDeviceActive(bool is_mic) const { return pauses_.GetActiveCount(is_mic) > 0; }

  CallTracker& Calls() { return calls_; }
  AecEligibilityTracker& AecEligibility() { return echo_; }

 private:
  std::array<ISessionEventsHandler*, 4> Handlers() { return {&pauses_, &calls_, &echo_, &reports_}; }

  StreamPauseHandler pauses_;
  CallTracker calls_;
  AecEligibilityTracker echo_;
  ISessionEventsHandler reports_;
};

}  // namespace talvo
