// Reports once when echo cancellation engages for a call, and once when it stops, with the reason.
//
// That it has stopped by itself is believed only after a while: programs let go of a device for a moment, and
// who is still active then tells a call's end from a user who has chosen another device.
//
// The controller lives on the dispatcher's thread, and is destroyed after the loop has ended.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "audio/sessions/aec_telemetry.h"
#include "common/dispatcher.h"
#include "common/timers.h"

namespace talvo {

class AecTelemetryController {
 public:
  // All of them must be set.
  struct Functions {
    std::function<void(const std::string& json)> send;
    std::function<AecDeviceSnapshot()> snapshot;
    std::function<bool(bool is_mic)> is_device_active;
  };

  AecTelemetryController(Dispatcher& dispatcher, std::chrono::milliseconds disengage_delay,
                         Functions functions);

  void OnEngagementChanged(bool engaged);
  void OnCallEnded();
  // Any thread may call it.
  void OnHardFailure(std::string reason);

 private:
  void FireEngaged();
  void CheckDisengaged();
  void FireDisengaged(const std::string& reason, const std::string& failure_sub_reason,
                      const std::string& device_role_changed);

  Dispatcher& dispatcher_;
  const std::chrono::milliseconds disengage_delay_;
  const Functions functions_;
  std::optional<AecDeviceSnapshot> engagement_;  // the devices when it began; none while disengaged
  Debouncer disengage_check_;
};

}  // namespace talvo
