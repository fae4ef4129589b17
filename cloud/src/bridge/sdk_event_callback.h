// What the cloud half reports to the engine half, which implements this.
#pragma once

#include <string>

#include "bridge/records.h"

namespace talvo_sdk::xlink {

// The operations are called one at a time, in the order in which things happened, on a thread of the cloud
// half that has more to do: they hand the record over to a thread of their own and return. They call no
// method of TalvoSDK, and throw only when memory runs out.
class SdkEventCallback {
 public:
  virtual ~SdkEventCallback() = default;

  virtual void installer_id_event_notify(InstallerIdVerifyEventData verified) const = 0;
  virtual void activation_event_notify(ActivationEventData activation) const = 0;
  virtual void send_passcode_event_notify(SendPasscodeEventData sent) const = 0;
  virtual void deactivation_event_notify(DeactivationEventData deactivation) const = 0;
  virtual void heartbeat_event_notify(HeartbeatEventData heartbeat) const = 0;
  virtual void health_check_event_notify(HealthCheckEventData health) const = 0;
  virtual void feedback_event_notify(FeedbackEventData feedback) const = 0;
  virtual void onboarding_event_notify(OnboardingEventData onboarding) const = 0;
  virtual void auto_update_event_notify(AutoUpdateEventData update) const = 0;
  virtual void model_ready_event_notify(ModelInfo model) const = 0;
  virtual void process_selected_models(SelectedModelsEventData selected) const = 0;
  virtual void call_list_event_notify(CallListEventData calls) const = 0;
  virtual void call_insights_event_notify(CallInsightsEventData insights) const = 0;
  // `success` is false and the insights are empty: the service has refused the user's changes.
  virtual void call_insights_update_event_notify(std::string call_id, bool success,
                                                 InsightsData insights) const = 0;

  // For want of memory the outcome of a request, such as a login, has thrown or couldn't be told. Whoever
  // waits for it waits in vain. Comes on any thread of the cloud half, needs no memory itself, and may call
  // get_portal_version().
  virtual void event_lost() const noexcept = 0;
};

}  // namespace talvo_sdk::xlink
