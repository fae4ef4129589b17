// Starts the cloud half, and passes its events on to the SDK thread.
#include "facade/cloud_sdk_wrapper.h"

#include <algorithm>
#include <cstdint>
#include <new>
#include <stdexcept>
#include <utility>

#include "common/logs_directory.h"

namespace talvo::cloud_interop {
namespace {

class EventCallbackImpl final : public xlink::SdkEventCallback {
 public:
  EventCallbackImpl(Dispatcher& dispatcher, EventCallbacks callbacks)
      : dispatcher_(dispatcher), callbacks_(std::make_shared<const EventCallbacks>(std::move(callbacks))) {}

  void installer_id_event_notify(xlink::InstallerIdVerifyEventData verified) const override {
    Post(&EventCallbacks::installer_id_verify, from_cloud(verified));
  }
  void activation_event_notify(xlink::ActivationEventData activation) const override {
    PostAwaited(&EventCallbacks::activation, from_cloud(activation));
  }
  void send_passcode_event_notify(xlink::SendPasscodeEventData sent) const override {
    Post(&EventCallbacks::send_passcode, SendPasscodeEventData{from_cloud(sent)});
  }
  void deactivation_event_notify(xlink::DeactivationEventData deactivation) const override {
    PostAwaited(&EventCallbacks::deactivation, DeactivationEventData{from_cloud(deactivation)});
  }
  void heartbeat_event_notify(xlink::HeartbeatEventData heartbeat) const override {
    Post(&EventCallbacks::heartbeat, from_cloud(heartbeat));
  }
  void health_check_event_notify(xlink::HealthCheckEventData health) const override {
    Post(&EventCallbacks::health_check, HealthCheckEventData{health.heartbeat_succeeded});
  }
  void feedback_event_notify(xlink::FeedbackEventData feedback) const override {
    PostAwaited(&EventCallbacks::feedback, FeedbackEventData{feedback.success});
  }
  void onboarding_event_notify(xlink::OnboardingEventData onboarding) const override {
    Post(&EventCallbacks::onboarding, OnboardingEventData{from_cloud(onboarding)});
  }
  void auto_update_event_notify(xlink::AutoUpdateEventData update) const override {
    Post(&EventCallbacks::auto_update, from_cloud(update));
  }
  void model_ready_event_notify(xlink::ModelInfo model) const override {
    Post(&EventCallbacks::model_ready, from_cloud(model));
  }
  void process_selected_models(xlink::SelectedModelsEventData selected) const override {
    Post(&EventCallbacks::selected_models, from_cloud(selected));
  }
  void call_list_event_notify(xlink::CallListEventData calls) const override {
    Post(&EventCallbacks::call_list, from_cloud(calls));
  }
  void call_insights_event_notify(xlink::CallInsightsEventData insights) const override {
    Post(&EventCallbacks::call_insights, from_cloud(insights));
  }
  void call_insights_update_event_notify(std::string call_id, bool success,
                                         xlink::InsightsData insights) const override {
    Post(&EventCallbacks::call_insights_update, std::move(call_id),
         success ? std::optional(from_cloud(insights)) : std::nullopt);
  }
  void event_lost() const noexcept override {
    if (callbacks_->event_lost) callbacks_->event_lost();
  }

 private:
  template <typename... Arguments, typename... Records>
  void Post(std::function<void(Arguments...)> EventCallbacks::*which, Records... records) const {
    dispatcher_.Post([callbacks = callbacks_, which, ... records = std::move(records)] {
      if (const auto& callback = (*callbacks).*which) callback(records...);
    });
  }

  // For the events that a caller may be waiting for.
  template <typename Event>
  void PostAwaited(std::function<void(const Event&)> EventCallbacks::*which, Event event) const {
    dispatcher_.Post([callbacks = callbacks_, which, event = std::move(event)] {
      try {
        if (const auto& callback = (*callbacks).*which) callback(event);
      } catch (const std::bad_alloc&) {
        if (callbacks->event_lost) callbacks->event_lost();
        throw;
      }
    });
  }

  Dispatcher& dispatcher_;
  const std::shared_ptr<const EventCallbacks> callbacks_;
};

std::unique_ptr<xlink::TalvoSDK> Start(const CloudSdkWrapper::NewSdk& new_sdk, const InitParamsBase& params) {
  constexpr auto kProduction = static_cast<std::uint32_t>(EnvironmentType::prod);
  const std::uint32_t env = std::min(static_cast<std::uint32_t>(params.env), kProduction);
  auto sdk = new_sdk(xlink::SdkInitConfig{.env = static_cast<std::uint8_t>(env),
                                          .logs_dir = LogsDirectory(params),
                                          .config_dir = params.storage_dir,
                                          .model_dir = params.models_dir,
                                          .dyn_models_dir = params.dyn_models_dir});
  if (!sdk) throw std::runtime_error(sdk.error());
  return std::move(*sdk);
}

}  // namespace

CloudSdkWrapper::CloudSdkWrapper(const NewSdk& new_sdk, const InitParamsBase& params)
    : sdk_(Start(new_sdk, params)) {}

void CloudSdkWrapper::SetEventCallbacks(Dispatcher& dispatcher, EventCallbacks callbacks) {
  sdk_->set_event_callback(std::make_unique<EventCallbackImpl>(dispatcher, std::move(callbacks)));
}

}  // namespace talvo::cloud_interop
