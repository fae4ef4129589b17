// Decides when a direction's streams rest: a while after its last process has gone quiet. They go on as soon
// as one is active again.
#pragma once

#include <chrono>
#include <functional>

#include "audio/sessions/session_delays.h"
#include "audio/sessions/session_events_handler.h"

namespace talvo {

class StreamPauseHandler final : public ISessionEventsHandler {
 public:
  using PauseCallback = std::function<void(bool pause, bool is_mic)>;

  StreamPauseHandler(Dispatcher& dispatcher, const SessionDelays& delays, PauseCallback callback);

 private:
  void OnSessionEvent(const AudioSessionDetails& changed) override;

  const std::chrono::milliseconds pause_delay_;
  const PauseCallback callback_;
  Debouncer microphone_decision_;
  Debouncer speaker_decision_;
};

}  // namespace talvo
