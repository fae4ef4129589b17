// The engine half's end of the bridge. It keeps all events as texts and does what the test says; it may block
// and throw:
//
//   FakeEngine engine;
//   sdk.set_event_callback(engine.callback());
//   EXPECT_TRUE(engine.events.AwaitValue("activation_event_notify true"));
#pragma once

#include <fmt/format.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "bridge/sdk_event_callback.h"
#include "support/received.h"

namespace support {

// Stands in for the receiver of the SDK's events and turns each of them into a line of text. The
// callback object formats the event's name with a few of its values, adds the text to the shared
// list, and then runs the test's function on the thread that delivered the event. The callbacks
// refer to this struct without owning it, so it must stay in place and outlive them.
struct FakeEngine {
  Received<std::string> events;
  // Does nothing by default, since an empty std::function would throw when called. Set it before
  // events can arrive: it is read without a lock.
  std::function<void(const std::string& event)> on_event = [](const std::string&) {};

  // Defined below, where FakeEngineEnd is a complete type.
  std::unique_ptr<talvo_sdk::xlink::SdkEventCallback> callback();
};

class FakeEngineEnd final : public talvo_sdk::xlink::SdkEventCallback {
 public:
  explicit FakeEngineEnd(FakeEngine& engine) : engine_(engine) {}

  void installer_id_event_notify(talvo_sdk::xlink::InstallerIdVerifyEventData data) const override {
    event("installer_id_event_notify {}", data.success);
  }
  void activation_event_notify(talvo_sdk::xlink::ActivationEventData data) const override {
    event("activation_event_notify {}", data.success);
  }
  void send_passcode_event_notify(talvo_sdk::xlink::SendPasscodeEventData data) const override {
    event("send_passcode_event_notify {}", data.success);
  }
  void deactivation_event_notify(talvo_sdk::xlink::DeactivationEventData data) const override {
    event("deactivation_event_notify {}", data.message);
  }
  void heartbeat_event_notify(talvo_sdk::xlink::HeartbeatEventData data) const override {
    event("heartbeat_event_notify {}", data.user.id);
  }
  void health_check_event_notify(talvo_sdk::xlink::HealthCheckEventData data) const override {
    event("health_check_event_notify {}", data.heartbeat_succeeded);
  }
  void feedback_event_notify(talvo_sdk::xlink::FeedbackEventData data) const override {
    event("feedback_event_notify {}", data.success);
  }
  void onboarding_event_notify(talvo_sdk::xlink::OnboardingEventData data) const override {
    event("onboarding_event_notify {}", data.success);
  }
  void auto_update_event_notify(talvo_sdk::xlink::AutoUpdateEventData data) const override {
    event("auto_update_event_notify {}", data.version);
  }
  void model_ready_event_notify(talvo_sdk::xlink::ModelInfo data) const override {
    event("model_ready_event_notify {}", data.destination_path);
  }
  void process_selected_models(talvo_sdk::xlink::SelectedModelsEventData data) const override {
    // Just the number of models is kept, so two models give "process_selected_models 2".
    event("process_selected_models {}", data.models.size());
  }
  void call_list_event_notify(talvo_sdk::xlink::CallListEventData data) const override {
    event("call_list_event_notify {} {}", data.result.success, data.calls.size());
  }
  void call_insights_event_notify(talvo_sdk::xlink::CallInsightsEventData data) const override {
    event("call_insights_event_notify {} {}", data.call_id, data.result.success);
  }
  // The insights themselves are left unnamed and don't show in the text.
  void call_insights_update_event_notify(std::string call_id, bool success,
                                         talvo_sdk::xlink::InsightsData) const override {
    event("call_insights_update_event_notify {} {}", call_id, success);
  }
  // Skips on_event: a function that throws would end the program here, because the method is
  // noexcept.
  void event_lost() const noexcept override { engine_.events.Add("event_lost"); }

 private:
  // The format is checked against the arguments at compile time. A bool is written as a word,
  // which gives texts like "feedback_event_notify true".
  template <typename... Args>
  void event(fmt::format_string<Args...> format, Args&&... args) const {
    const std::string event = fmt::format(format, std::forward<Args>(args)...);
    // Recorded first, so a test can wait for the text while on_event still blocks, and finds it
    // even when on_event throws.
    engine_.events.Add(event);
    engine_.on_event(event);
  }

  // A reference, through which the const methods of the interface can still add events.
  FakeEngine& engine_;
};

inline std::unique_ptr<talvo_sdk::xlink::SdkEventCallback> FakeEngine::callback() {
  return std::make_unique<FakeEngineEnd>(*this);
}

}  // namespace support
