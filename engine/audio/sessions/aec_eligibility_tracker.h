// Decides whether echo can be cancelled: only while one and the same process is active on the microphone and
// on the speaker does the SDK hear what comes back as the echo.
#pragma once

#include <chrono>
#include <functional>

#include "audio/sessions/session_events_handler.h"

namespace talvo {

class AecEligibilityTracker final : public ISessionEventsHandler {
 public:
  using EligibilityCallback = std::function<void(bool eligible)>;

  AecEligibilityTracker(Dispatcher& dispatcher, std::chrono::milliseconds debounce)
      : ISessionEventsHandler(dispatcher, debounce) {}

  // The function hears at once how things stand, and then of every change.
  void SetEligibilityNotify(EligibilityCallback callback);

 private:
  void OnSessionEvent(const AudioSessionDetails&) override { Refresh(); }
  void Refresh();
  bool ComputeEligibility() const;

  EligibilityCallback callback_;
  bool eligible_ = false;
};

}  // namespace talvo
