// What becomes of each message on the actor's queue: an event for the engine half, a call of the user
// service, or both.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <type_traits>

#include "bridge/sdk_event_callback.h"
#include "call_insights/call_insights_service.h"
#include "messaging/messages.h"
#include "user/user_trait.h"

namespace talvo_sdk::sdk {

class SdkImplRef {
 public:
  // `stop` ends what asks the services for something. What has been reported and is only to be passed on and
  // kept goes on until `stop_saving` fires. `request_model_check` returns at once.
  SdkImplRef(user::UserTrait& user, call_insights::CallInsightsService& call_insights, std::stop_token stop,
             std::stop_token stop_saving, std::function<void()> request_model_check);

  // Any thread may call this. Without a callback events are lost.
  void set_event_callback(std::shared_ptr<const xlink::SdkEventCallback> callback);

  // Ends the waits in the engine half for an event that there was no memory for. Any thread may call this.
  void report_lost_event() noexcept;

  // Returns when all is done. Called for one message at a time.
  void process_message(messaging::Messages message);

 private:
  std::shared_ptr<const xlink::SdkEventCallback> callback();
  template <typename... Records>
  void notify(void (xlink::SdkEventCallback::*operation)(Records...) const,
              std::type_identity_t<Records>... records);
  void handle_model_download_telemetry_event(std::string event, std::string file_name);
  void send_telemetry_event(types::enums::TelemetryEventType type, const std::string& json);

  user::UserTrait& user_;
  call_insights::CallInsightsService& call_insights_;
  const std::stop_token stop_;
  const std::stop_token stop_saving_;
  const std::function<void()> request_model_check_;

  std::mutex mutex_;  // never held during a call
  std::shared_ptr<const xlink::SdkEventCallback> callback_;
};

}  // namespace talvo_sdk::sdk
