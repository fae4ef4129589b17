// What the actor asks of the user service.
//
// Every operation blocks until it is done, mostly for requests to the account services. It ends soon after
// its stop token has fired, and then without further effect. They may be called from several threads at once.
//
// Outcomes for the host are posted to the actor's queue, see messaging/messages.h; the result here is for the
// log. No operation throws.
#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <vector>

#include "types/enums.h"
#include "types/events.h"
#include "types/models.h"
#include "types/preferences.h"
#include "types/requests.h"
#include "types/user_error.h"
#include "utils/expected.h"

namespace talvo_sdk::user {

// The account service that the user is logged in with.
enum class PortalVersion : std::uint8_t { None, Older, Current };

class UserTrait {
 public:
  using Result = Expected<void, UserError>;

  virtual ~UserTrait() = default;

  // Posts InstallerIdVerify.
  virtual Result installer_id_verify(const std::string& installer_id, const std::stop_token& stop) = 0;

  // ---- Logins, each by its own means. They post Activate. `force` logs in although the user has a
  // session elsewhere.

  virtual Result cached_activate_user(const std::stop_token& stop) = 0;
  virtual Result auto_activate_user(bool force, const std::stop_token& stop) = 0;
  virtual Result activate_user(const std::string& group_id, const std::string& user_id, bool force,
                               const std::stop_token& stop) = 0;
  // Posts EmailPasscode. The passcode that the user receives goes to the next operation.
  virtual Result send_email_passcode(const std::string& email, const std::stop_token& stop) = 0;
  virtual Result verify_email_passcode(const std::string& passcode, bool force,
                                       const std::stop_token& stop) = 0;
  virtual Result oauth2_authenticate(const types::structs::OAuth2Config& config,
                                     const std::stop_token& stop) = 0;
  // Posts nothing: the caller gets the outcome.
  virtual Expected<types::structs::ActivationEventData, UserError> activate_api_key(
      const std::string& api_key, const std::stop_token& stop) = 0;

  // Posts Deactivate, which tells the host the reason.
  virtual Result deactivate_user(const UserError& reason, const std::stop_token& stop) = 0;

  // ---- While logged in

  // Posts nothing.
  virtual Result update_endpoint_preferences(const types::structs::EndpointPreference& preference,
                                             const std::stop_token& stop) = 0;
  // Sends the log files along. Posts Feedback.
  virtual Result submit_feedback(bool sentiment, const std::string& description, const std::string& logs_dir,
                                 const std::stop_token& stop) = 0;
  // Posts Onboarding.
  virtual Result submit_onboarding_form(const types::structs::OnboardingForm& form,
                                        const std::stop_token& stop) = 0;
  // Chooses the user's models and starts their downloads. Posts SelectedModels, then news of each download.
  virtual Result fetch_selected_models(const std::stop_token& stop) = 0;

  // ---- News from the engine half. Nothing is posted. When the SDK ends these only store, and wait for no
  // server (telemetry/service/delivery.h). Their stop token fires when even storing takes too long.

  // Raw usage comes on the engine half's own thread, and touches only memory.
  virtual void handle_telemetry_event(types::enums::TelemetryEventType type, const std::string& json,
                                      const std::stop_token& stop) = 0;
  virtual void handle_screen_lock(bool locked, const std::stop_token& stop) = 0;
  virtual void publish_transcripts(const std::string& json, const std::stop_token& stop) = 0;
  // Speech intelligence has worked through all sound of the call.
  virtual void notify_qsi_drain(const std::string& call_id, const std::stop_token& stop) = 0;
  // The SDK ends: saves what must outlive it and tells the services.
  virtual void handle_shutdown(const std::stop_token& stop) = 0;

  // ---- Questions

  // Renews the token first when it is about to expire.
  virtual Expected<std::string, UserError> get_access_token(const std::stop_token& stop) = 0;
  virtual PortalVersion get_portal_version() = 0;
  virtual Expected<std::vector<types::structs::EntitledModel>, UserError> get_entitled_models(
      const std::vector<std::string>& model_keys, const std::stop_token& stop) = 0;
};

}  // namespace talvo_sdk::user
