// The user's session as the actor sees it: logs the user in and out, and does what needs a user. The work
// itself is that of two account clients, one for the current generation of the account service and one for
// the older. This class decides who may log in when and with which of them, and tells the host how it went.
//
//   UserService service(runtime, delivery, environment, services, directories, system_info, sender);
//   service.activate_user("G1", "agent.one", false, stop);  // posts Activate, whatever happens
//
// Every operation that has a message posts exactly one, also when it fails or is stopped. Only a logout
// without a user posts none.
//
// One user is logged in at a time, and one login runs at a time. A second one waits, and fails with
// SessionExists when the first has succeeded. A login with its fall-back to the older generation is one
// login. A logout stops all logins that came before it, and the choice of models too.
//
// Shut the runtime down before the service is destroyed.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "endpoint/manager/state_manager.h"
#include "telemetry/routing/prelogin_service.h"
#include "telemetry/service/delivery.h"
#include "user/directories.h"
#include "user/service/session_turns.h"
#include "user/user_trait.h"
#include "user/v2/user_v2.h"
#include "user/v3/user_v3.h"

namespace talvo_sdk::user {

class UserService final : public UserTrait {
 public:
  using Activation = Expected<types::structs::ActivationEventData, UserError>;

  // Sends nothing.
  UserService(tasks::Runtime& runtime, telemetry::Delivery& delivery, types::enums::Environment environment,
              services::ServiceTable services, Directories directories,
              std::shared_ptr<const system_info::SystemInfo> system_info, messaging::Sender sender);

  Result installer_id_verify(const std::string& installer_id, const std::stop_token& stop) override;
  Result cached_activate_user(const std::stop_token& stop) override;
  Result auto_activate_user(bool force, const std::stop_token& stop) override;
  Result activate_user(const std::string& group_id, const std::string& user_id, bool force,
                       const std::stop_token& stop) override;
  Result send_email_passcode(const std::string& email, const std::stop_token& stop) override;
  Result verify_email_passcode(const std::string& passcode, bool force, const std::stop_token& stop) override;
  Result oauth2_authenticate(const types::structs::OAuth2Config& config,
                             const std::stop_token& stop) override;
  Activation activate_api_key(const std::string& api_key, const std::stop_token& stop) override;
  Result deactivate_user(const UserError& reason, const std::stop_token& stop) override;

  Result update_endpoint_preferences(const types::structs::EndpointPreference& preference,
                                     const std::stop_token& stop) override;
  Result submit_feedback(bool sentiment, const std::string& description, const std::string& logs_dir,
                         const std::stop_token& stop) override;
  Result submit_onboarding_form(const types::structs::OnboardingForm& form,
                                const std::stop_token& stop) override;
  Result fetch_selected_models(const std::stop_token& stop) override;
  Expected<std::string, UserError> get_access_token(const std::stop_token& stop) override;
  PortalVersion get_portal_version() override;
  Expected<std::vector<types::structs::EntitledModel>, UserError> get_entitled_models(
      const std::vector<std::string>& model_keys, const std::stop_token& stop) override;

  void handle_telemetry_event(types::enums::TelemetryEventType type, const std::string& json,
                              const std::stop_token& stop) override;
  void handle_screen_lock(bool locked, const std::stop_token& stop) override;
  void publish_transcripts(const std::string& json, const std::stop_token& stop) override;
  void notify_qsi_drain(const std::string& call_id, const std::stop_token& stop) override;
  void handle_shutdown(const std::stop_token& stop) override;

 private:
  struct LoggedIn {
    PortalVersion generation;
    types::structs::ActivationEventData data;
  };
  using Attempt = Expected<LoggedIn, UserError>;
  using Login = std::function<Attempt(const std::stop_token& stop)>;

  // ---- user_service.cpp

  Result activate(const std::stop_token& stop, const Login& login);
  Activation log_in(const SessionTurns::Turn& turn, const Login& login);
  void note_product(const std::vector<types::enums::ModelType>& supported);

  template <typename Operation>
  std::invoke_result_t<Operation> for_current_user(const Operation& operation) const;
  template <typename Message, typename Value>
  Result tell(const Expected<Value, UserError>& outcome) const;
  void post(messaging::Messages message) const;

  // ---- generations.cpp

  using Verification = Expected<types::structs::InstallerIdVerifyEventData, UserError>;

  void close_idle_connections() const;
  Verification verify_installer(const std::string& installer_id, const std::stop_token& stop);
  Attempt log_in_by_key(const std::string& group_id, const std::string& user_id, bool force,
                        const std::stop_token& stop);
  Attempt log_in_from_cache(const std::stop_token& stop);
  Attempt log_in_automatically(bool force, const std::stop_token& stop);
  Attempt of_current(Activation activation) const;
  static Attempt of_older(Activation activation);
  void set_active(PortalVersion version);
  Result log_out(const UserError& reason, const std::stop_token& stop);

  // ---- engine_news.cpp

  void log_endpoint_out();

  // ---- feedback.cpp

  struct Feedback {
    bool sentiment;
    std::string description;
    std::string logs_dir;
  };
  using Accepted = Expected<bool, UserError>;

  Accepted send_to_current(const Feedback& feedback, const std::stop_token& stop);
  Accepted send_to_older(const Feedback& feedback, const std::stop_token& stop);
  Accepted with_archive(const Feedback& feedback, const std::stop_token& stop,
                        const std::function<Accepted(const std::filesystem::path&)>& send) const;

  // ---- model_selection.cpp

  void apply_selection(const model_service::ModelSelection& selection,
                       model_service::ModelService& models) const;

  tasks::Clock& clock_;
  telemetry::Delivery& delivery_;
  const Directories directories_;
  const std::shared_ptr<const system_info::SystemInfo> system_info_;
  const messaging::Sender sender_;
  v2::UserV2 older_client_;
  telemetry::PreLoginService prelogin_;
  const endpoint::ProducerSetup producer_setup_;
  endpoint::StateManager state_manager_{producer_setup_};
  v3::UserV3 client_;
  SessionTurns turns_;
  std::atomic<PortalVersion> active_ = PortalVersion::None;
  std::atomic<PortalVersion> verified_by_ = PortalVersion::None;  // the last that found an installer valid
};

}  // namespace talvo_sdk::user
