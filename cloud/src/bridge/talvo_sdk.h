// The cloud half as the engine half sees it: one object for the account, its models and its telemetry. The
// namespace `xlink`, short for "cross link", has all that both halves know of each other.
//
//   auto sdk = xlink::new_sdk({.env = 0, .logs_dir = ..., .config_dir = ...});
//   if (!sdk) throw std::runtime_error(sdk.error());
//   (*sdk)->set_event_callback(std::make_unique<Callbacks>());
//   (*sdk)->activate_user("group", "agent", false);  // later: Callbacks::activation_event_notify
//
// Most methods start their work and return at once. The outcome comes as the event that is named beside the
// method, if any. Failures are told there too; no method throws.
//
// All of it is implemented in sdk/.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/records.h"
#include "bridge/sdk_event_callback.h"
#include "utils/expected.h"

namespace talvo_sdk::xlink {

// What get_portal_version() gives while a user is logged in.
inline constexpr std::uint8_t kOlderAccountService = 1;
inline constexpr std::uint8_t kCurrentAccountService = 2;

// Any thread may call any method at any time, but none from inside an event.
class TalvoSDK {
 public:
  // Ends the cloud half: all work in progress stops, then what must outlive it is stored, and sent if the
  // servers answer in time. That takes less than a second; only a slow disk or a locked database gets up to
  // ten. Methods that other threads are still inside return first. After that no event comes. With the last
  // SDK of a process its log ends, for good.
  virtual ~TalvoSDK() = default;

  // Stops all work in progress and returns at once. Whoever has threads of its own to join before it can
  // destroy the object calls this first, since they may be waiting for a service inside a method. Afterwards
  // there is only the destructor to call.
  virtual void request_stop() = 0;

  // Events from before are lost. The earlier callback, if any, is destroyed.
  virtual void set_event_callback(std::unique_ptr<SdkEventCallback> callback) = 0;

  virtual void installer_id_verify(std::string installer_id) = 0;  // installer_id_event_notify

  // ---- Logins: activation_event_notify. `force` ends a session that the user has elsewhere.

  virtual void cached_activate_user() = 0;
  virtual void auto_activate_user(bool force) = 0;
  virtual void activate_user(std::string group_id, std::string user_id, bool force) = 0;
  virtual void send_email_passcode(std::string email) = 0;  // send_passcode_event_notify
  virtual void verify_email_passcode(std::string passcode, bool force) = 0;
  virtual void oauth2_authenticate(OAuth2Config config) = 0;
  // Waits for the services and returns the outcome; no event follows.
  virtual ActivationEventData activate_api_key(std::string api_key) = 0;

  virtual void deactivate_user() = 0;  // deactivation_event_notify

  // ---- While a user is logged in

  virtual void submit_onboarding_form(OnboardingForm form) = 0;  // onboarding_event_notify
  virtual void update_endpoint_preferences(UserPreferences preference) = 0;
  virtual void submit_feedback(bool sentiment, std::string description) = 0;  // feedback_event_notify
  // Chooses the user's models anew and downloads what is missing: process_selected_models and
  // model_ready_event_notify. A check that is still running gives way.
  virtual void request_model_check() = 0;

  virtual void get_call_list(std::uint32_t page_size) = 0;  // call_list_event_notify
  virtual void get_call_insights(std::string call_id) = 0;  // call_insights_event_notify
  // call_insights_update_event_notify, only after a failure
  virtual void update_call_insights(std::string call_id, UpdateCallInsightsData changes) = 0;

  // ---- News for the services. They wait while more than a thousand messages are under way.

  // Raw usage never waits, and counts for whoever is logged in during this call.
  virtual void send_telemetry_event(std::uint8_t event_type, std::string json) = 0;
  virtual void publish_transcripts(std::string json) = 0;
  // All that was said in the call has been published.
  virtual void notify_qsi_drain(std::string call_id) = 0;

  // ---- Questions. These wait for the answer, if need be that of a service.

  virtual std::string get_proxy_for_url(std::string_view url) = 0;  // empty: none
  virtual std::string get_access_token() = 0;                       // empty: none
  // Which account service the user is logged in with: 0 none, 1 the older, 2 the current one.
  virtual std::uint8_t get_portal_version() = 0;
  // Which of them the user may have. None when the account service has failed and has not answered before,
  // since the login.
  virtual std::optional<std::vector<EntitledModel>> get_entitled_models(
      std::vector<std::string> model_keys) = 0;
};

// The error is for whoever starts the SDK: what is wrong with the settings of this machine.
Expected<std::unique_ptr<TalvoSDK>, std::string> new_sdk(SdkInitConfig config);

// Writes a line of the engine half into the log, as it is. Lines from before the first SDK was created are
// lost.
void log(LogLevel level, std::string_view message);

}  // namespace talvo_sdk::xlink
