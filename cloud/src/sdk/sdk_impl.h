// The cloud half of the SDK: takes what the engine half asks for and reports what comes of it.
//
// Operations for the user run as tasks, each on a thread of its own. Everything that the engine half is to
// hear goes through one queue, whose loop (sdk_impl_ref.h) takes one message at a time. So events keep their
// order, and a session that must end ends once.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/talvo_sdk.h"
#include "call_insights/call_insights_service.h"
#include "messaging/queue.h"
#include "sdk/sdk_impl_ref.h"
#include "services/services.h"
#include "telemetry/service/delivery.h"
#include "types/requests.h"
#include "user/user_trait.h"
#include "utils/tasks/runtime.h"

namespace talvo_sdk::sdk {

class SdkImpl final : public xlink::TalvoSDK {
 public:
  // The service may start tasks on the runtime, send telemetry and post to the queue as long as it lives.
  using MakeUserService = std::function<std::unique_ptr<user::UserTrait>(
      tasks::Runtime&, telemetry::Delivery&, messaging::Sender)>;

  // Throws when the system has no thread left for the loop, and what `make_user` throws.
  SdkImpl(types::structs::SdkInitConfig config, const services::ServiceTable& services,
          const MakeUserService& make_user, tasks::Clock& clock = tasks::Clock::real());
  ~SdkImpl() override;

  void request_stop() override;
  void set_event_callback(std::unique_ptr<xlink::SdkEventCallback> callback) override;
  void installer_id_verify(std::string installer_id) override;
  void cached_activate_user() override;
  void auto_activate_user(bool force) override;
  void activate_user(std::string group_id, std::string user_id, bool force) override;
  void send_email_passcode(std::string email) override;
  void verify_email_passcode(std::string passcode, bool force) override;
  void oauth2_authenticate(xlink::OAuth2Config config) override;
  xlink::ActivationEventData activate_api_key(std::string api_key) override;
  void deactivate_user() override;
  void submit_onboarding_form(xlink::OnboardingForm form) override;
  void update_endpoint_preferences(xlink::UserPreferences preference) override;
  void submit_feedback(bool sentiment, std::string description) override;
  void request_model_check() override;
  void get_call_list(std::uint32_t page_size) override;
  void get_call_insights(std::string call_id) override;
  void update_call_insights(std::string call_id, xlink::UpdateCallInsightsData changes) override;
  void send_telemetry_event(std::uint8_t event_type, std::string json) override;
  void publish_transcripts(std::string json) override;
  void notify_qsi_drain(std::string call_id) override;
  std::string get_proxy_for_url(std::string_view url) override;
  std::string get_access_token() override;
  std::uint8_t get_portal_version() override;
  std::optional<std::vector<xlink::EntitledModel>> get_entitled_models(
      std::vector<std::string> model_keys) override;

 private:
  template <typename Body>
  std::invoke_result_t<Body> call(const Body& body) noexcept;
  template <typename Operation>
  void start_task(std::string_view failure, Operation operation);
  template <typename Operation>
  void run(std::string_view failure, const Operation& operation, const std::stop_token& stop) noexcept;
  template <typename Operation>
  void start_calls_task(std::string_view failure, Operation operation);
  void send_message_with_backpressure_log(const std::string& label, messaging::Messages message);
  void send_preferences(const std::stop_token& stop);
  void model_check_with_retry(const std::stop_token& stop);
  void event_loop();
  void finish_storing();

  const types::structs::SdkInitConfig config_;
  tasks::Runtime runtime_;
  const std::shared_ptr<messaging::Queue> queue_ = std::make_shared<messaging::Queue>();
  telemetry::Delivery delivery_;
  call_insights::CallInsightsService call_insights_;
  const std::unique_ptr<user::UserTrait> user_;
  SdkImplRef state_;

  // A task is at work exactly while there are any. The first one stays until it has been sent.
  std::mutex preferences_mutex_;
  std::deque<types::structs::EndpointPreference> preferences_;

  std::mutex model_check_mutex_;
  tasks::Task model_check_;

  std::shared_mutex callers_;  // shared by all threads that are inside a method

  std::stop_source stopped_;  // has fired
  std::stop_source loop_ended_;
  tasks::Task loop_;
};

}  // namespace talvo_sdk::sdk
