// Each change in a direction replaces the decision that waits there.
#include "audio/sessions/stream_pause_handler.h"

#include <utility>

#include "common/log.h"

namespace talvo {

StreamPauseHandler::StreamPauseHandler(Dispatcher& dispatcher, const SessionDelays& delays,
                                       PauseCallback callback)
    : ISessionEventsHandler(dispatcher, delays.debounce),
      pause_delay_(delays.pause),
      callback_(std::move(callback)),
      microphone_decision_(dispatcher),
      speaker_decision_(dispatcher) {}

void StreamPauseHandler::OnSessionEvent(const AudioSessionDetails& changed) {
  const bool is_mic = changed.is_mic;
  const std::size_t active = GetActiveCount(is_mic);
  const bool should_pause = active == 0;
  Log().debug("StreamPauseHandler: isMic:{} state:{} pid:{} active:{} should_pause:{}", is_mic,
              GetEnumName(changed.state), changed.process_id, active, should_pause);
  if (!callback_) return;
  Debouncer& decision = is_mic ? microphone_decision_ : speaker_decision_;
  decision.Invoke([this, should_pause, is_mic] { callback_(should_pause, is_mic); },
                  should_pause ? pause_delay_ : std::chrono::milliseconds(0));
}

}  // namespace talvo
