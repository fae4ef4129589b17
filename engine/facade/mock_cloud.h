// A cloud half for tests of the engine half. Every login, logout and feedback succeeds, and the user may have
// every model. A test changes that with GoogleMock, and reports events of its own:
//
//   auto cloud = std::make_unique<MockCloud>();
//   ON_CALL(*cloud, get_entitled_models).WillByDefault(Return(...));
//   cloud->events->heartbeat_event_notify(...);  // once an SDK has the cloud
#pragma once

#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "bridge/talvo_sdk.h"

namespace talvo::test {

namespace xlink = talvo_sdk::xlink;

// The defaults answer at once, on the caller's thread and before the call returns. Those that
// report through `events` need set_event_callback to have been called first.
class MockCloud : public xlink::TalvoSDK {
 public:
  MockCloud() {
    ON_CALL(*this, set_event_callback).WillByDefault([this](auto callback) { events = std::move(callback); });
    // Reads `login` when it is called, so a test may change that record up to the moment of the
    // login. Only activate_user reports it by itself; for cached, automatic, passcode and OAuth2
    // logins the test has to send the event.
    const auto log_in = [this] { events->activation_event_notify(login); };
    ON_CALL(*this, activate_user).WillByDefault(log_in);
    // Here the outcome is the return value and no event is sent, which is why
    // SdkImpl::ActivateApiKey begins the session itself.
    ON_CALL(*this, activate_api_key).WillByDefault([this](const auto&) { return login; });
    ON_CALL(*this, deactivate_user).WillByDefault([this] { events->deactivation_event_notify({{true}}); });
    ON_CALL(*this, submit_feedback).WillByDefault([this] { events->feedback_event_notify({true}); });
    // Gives one model for each key, in the order of the keys and all with the feature key "f". No
    // keys give an empty list, which is not the same as nullopt, what GoogleMock would return
    // without this default.
    ON_CALL(*this, get_entitled_models).WillByDefault([](const auto& keys) {
      std::vector<xlink::EntitledModel> models;
      for (const std::string& key : keys) models.push_back({.feature_key = "f", .ml_model_key = key});
      return models;
    });
  }

  MOCK_METHOD(void, request_stop, (), (override));
  MOCK_METHOD(void, set_event_callback, (std::unique_ptr<xlink::SdkEventCallback>), (override));
  MOCK_METHOD(void, installer_id_verify, (std::string), (override));
  MOCK_METHOD(void, cached_activate_user, (), (override));
  MOCK_METHOD(void, auto_activate_user, (bool), (override));
  MOCK_METHOD(void, activate_user, (std::string, std::string, bool), (override));
  MOCK_METHOD(void, send_email_passcode, (std::string), (override));
  MOCK_METHOD(void, verify_email_passcode, (std::string, bool), (override));
  MOCK_METHOD(void, oauth2_authenticate, (xlink::OAuth2Config), (override));
  MOCK_METHOD(xlink::ActivationEventData, activate_api_key, (std::string), (override));
  MOCK_METHOD(void, deactivate_user, (), (override));
  MOCK_METHOD(void, submit_onboarding_form, (xlink::OnboardingForm), (override));
  MOCK_METHOD(void, update_endpoint_preferences, (xlink::UserPreferences), (override));
  MOCK_METHOD(void, submit_feedback, (bool, std::string), (override));
  MOCK_METHOD(void, request_model_check, (), (override));
  MOCK_METHOD(void, get_call_list, (std::uint32_t), (override));
  MOCK_METHOD(void, get_call_insights, (std::string), (override));
  MOCK_METHOD(void, update_call_insights, (std::string, xlink::UpdateCallInsightsData), (override));
  MOCK_METHOD(void, send_telemetry_event, (std::uint8_t, std::string), (override));
  MOCK_METHOD(void, publish_transcripts, (std::string), (override));
  MOCK_METHOD(void, notify_qsi_drain, (std::string), (override));
  MOCK_METHOD(std::string, get_proxy_for_url, (std::string_view), (override));
  MOCK_METHOD(std::string, get_access_token, (), (override));
  // Without an action this returns 0, which SdkImpl::LogOut takes to mean that the cloud half has
  // no login.
  MOCK_METHOD(std::uint8_t, get_portal_version, (), (override));
  MOCK_METHOD(std::optional<std::vector<xlink::EntitledModel>>, get_entitled_models,
              (std::vector<std::string>), (override));

  // Null until set_event_callback is called; the mock owns the callback from then on.
  std::unique_ptr<xlink::SdkEventCallback> events;
  // A successful login unless a test changes it, shared by activate_user and activate_api_key.
  xlink::ActivationEventData login{{true}};
  const std::shared_ptr<void> life = std::make_shared<char>();  // for weak pointers that outlive the cloud
};

}  // namespace talvo::test
