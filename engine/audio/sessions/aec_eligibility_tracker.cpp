// Looks for a process on both sides whenever one comes or goes.
#include "audio/sessions/aec_eligibility_tracker.h"

#include <algorithm>
#include <utility>

#include "common/log.h"

namespace talvo {

// Keeps the last verdict in eligible_ and passes on only its changes. Each session event makes
// Refresh compare the active processes of the two directions anew.
void AecEligibilityTracker::SetEligibilityNotify(EligibilityCallback callback) {
  callback_ = std::move(callback);
  if (callback_) callback_(eligible_);
}

void AecEligibilityTracker::Refresh() {
  const bool eligible = ComputeEligibility();
  if (eligible == eligible_) return;
  eligible_ = eligible;
  Log().info(
      "AecEligibilityTracker: AEC eligibility {} — Talvo Mic and Talvo Speaker {} both selected by the same "
      "conferencing process",
      eligible ? "on" : "off", eligible ? "are" : "are NOT");
  if (callback_) callback_(eligible);
}

bool AecEligibilityTracker::ComputeEligibility() const {
  // Processes are matched by their key: 7 on the microphone with 7 and 9 on the speaker is
  // eligible, 7 with 9 alone is not.
  const Processes on_speaker = GetActiveProcesses(false);
  return std::ranges::any_of(GetActiveProcesses(true),
                             [&](const auto& process) { return on_speaker.contains(process.first); });
}

}  // namespace talvo
