// The engine half's end of the bridge: owns the cloud half, and brings its news to the SDK thread.
//
//   CloudSdkWrapper cloud(xlink::new_sdk, config);
//   cloud.SetEventCallbacks(dispatcher, {.activation = [](const ActivationEventDataInternal& login) { ... }});
//   cloud->activate_user("group", "agent", false);
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/talvo_sdk.h"
#include "common/dispatcher.h"
#include "facade/conversions.h"
#include "talvo/init_params.h"

namespace talvo::cloud_interop {

// What the cloud half reports, in the engine half's records. Functions that are empty are not called.
struct EventCallbacks {
  std::function<void(const InstallerIdVerifyData&)> installer_id_verify;
  std::function<void(const ActivationEventDataInternal&)> activation;
  std::function<void(const SendPasscodeEventData&)> send_passcode;
  std::function<void(const DeactivationEventData&)> deactivation;
  std::function<void(const HeartbeatEventDataInternal&)> heartbeat;
  std::function<void(const HealthCheckEventData&)> health_check;
  std::function<void(const FeedbackEventData&)> feedback;
  std::function<void(const OnboardingEventData&)> onboarding;
  std::function<void(const AutoUpdateEventData&)> auto_update;
  std::function<void(const SelectedModelInfo&)> model_ready;
  std::function<void(const std::vector<SelectedModelInfo>&)> selected_models;
  std::function<void(const CallListEventData&)> call_list;
  std::function<void(const CallInsightsEventData&)> call_insights;
  std::function<void(const std::string& call_id, const std::optional<InsightsData>&)> call_insights_update;

  // Memory has run out before or in the news of a login, logout or feedback: whoever waits for it waits in
  // vain. Runs on the thread where that happened, must need no memory, and must outlive the cloud half.
  std::function<void()> event_lost;
};

class CloudSdkWrapper {
 public:
  using NewSdk = std::function<decltype(xlink::new_sdk)>;

  // Throws std::runtime_error with the cloud half's text when it can't start.
  CloudSdkWrapper(const NewSdk& new_sdk, const InitParamsBase& params);

  // The functions run on the dispatcher's thread. It must have ended when this object goes.
  void SetEventCallbacks(Dispatcher& dispatcher, EventCallbacks callbacks);
  static void LogMessage(xlink::LogLevel level, std::string_view text) { xlink::log(level, text); }

  xlink::TalvoSDK& operator*() const { return *sdk_; }
  xlink::TalvoSDK* operator->() const { return sdk_.get(); }

 private:
  std::unique_ptr<xlink::TalvoSDK> sdk_;
};

}  // namespace talvo::cloud_interop
