// The two states, and the ways from one to the other.
#include "audio/sessions/aec_telemetry_controller.h"

#include <utility>

#include "common/log.h"

namespace talvo {

// Whether engagement_ holds a snapshot is the whole state. FireEngaged fills it and sends the
// first event; the end of the call, a failure and the delayed check all meet in FireDisengaged,
// which empties it. Whichever comes first is therefore the one reported, and the others find
// nothing to end.
AecTelemetryController::AecTelemetryController(Dispatcher& dispatcher,
                                               std::chrono::milliseconds disengage_delay, Functions functions)
    : dispatcher_(dispatcher),
      disengage_delay_(disengage_delay),
      functions_(std::move(functions)),
      disengage_check_(dispatcher) {}

void AecTelemetryController::OnEngagementChanged(bool engaged) {
  if (engaged) {
    FireEngaged();
  } else if (engagement_) {
    disengage_check_.Invoke([this] { CheckDisengaged(); }, disengage_delay_);
  }
}

void AecTelemetryController::OnCallEnded() {
  FireDisengaged("call_ended", "", "");
}

void AecTelemetryController::OnHardFailure(std::string reason) {
  // Posted, because engagement_ and the check belong to the loop's thread. The task owns the text.
  dispatcher_.Post([this, reason = std::move(reason)] { FireDisengaged("failure", reason, ""); });
}

void AecTelemetryController::FireEngaged() {
  // Comes before the test for an engagement: a device that returns in time calls off the check,
  // and the old engagement goes on without a new event.
  disengage_check_.Cancel();
  if (engagement_) return;
  engagement_ = functions_.snapshot();
  Log().info("AecTelemetryController: AEC call engaged — mic='{}' spk='{}'", engagement_->physical_mic,
             engagement_->physical_speaker);
  functions_.send(telemetry_helpers::BuildAecCallEngagedTelemetry(*engagement_));
}

// A direction that has gone quiet alone is the one for which the user has chosen another device.
void AecTelemetryController::CheckDisengaged() {
  const bool mic = functions_.is_device_active(true);
  const bool speaker = functions_.is_device_active(false);
  if (!mic && !speaker) return OnCallEnded();
  const char* const quiet_side = mic ? "speaker" : "mic";
  // With the microphone active and the speaker quiet this names "speaker"; with both active
  // neither has gone quiet, and the role stays empty.
  FireDisengaged("device_misconfiguration", "", mic && speaker ? "" : quiet_side);
}

void AecTelemetryController::FireDisengaged(const std::string& reason, const std::string& failure_sub_reason,
                                            const std::string& device_role_changed) {
  disengage_check_.Cancel();
  // Emptied before anything is sent. The event names the devices from the start of the engagement,
  // even if others are in use by now.
  const std::optional<AecDeviceSnapshot> devices = std::exchange(engagement_, std::nullopt);
  if (!devices) return;
  Log().info(
      "AecTelemetryController: AEC call disengaged — reason='{}' failureSubReason='{}' "
      "deviceRoleChanged='{}'",
      reason, failure_sub_reason, device_role_changed);
  functions_.send(telemetry_helpers::BuildAecCallDisengagedTelemetry(*devices, reason, failure_sub_reason,
                                                                     device_role_changed));
}

}  // namespace talvo
