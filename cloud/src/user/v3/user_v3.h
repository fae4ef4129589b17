// The client of the current account service and of its identity service. It logs the user in and out, keeps
// the session alive between the two, and knows what the user may use.
//
//   UserV3 client(runtime, environment, services, system_info, sender, state_manager, producer_setup,
//                 model_directories);
//   const auto login = client.activate_api_key_inner(key, stop);
//   if (!login) return fail(login.error().text());
//   client.set_is_activated(true);
//   sender.post(Messages::Activate{*login});
//
// There is one client for the whole life of the SDK. Whoever owns it
//   - runs one login at a time, and none while a user is logged in;
//   - sets the flag after a login and only then tells the host, so that every logout finds it set;
//   - stops a login that is under way, and waits for its end, before a logout;
//   - shuts the runtime down before the client is destroyed.
// Everything else may be called from any thread at any moment.
//
// Every operation that may reach the network blocks until it is done, and ends soon after its stop token has
// fired. It then fails; what it had stored by then stays, and a logout clears it. The one thing that no stop
// but the runtime's shut-down cuts off is the renewal of a token: the server has already retired the old one.
//
// While a user is logged in, a heartbeat runs. It posts HealthCheck each time and HeartBeat when something
// has changed. When the session can't go on, the client posts ShouldDeactivate, and the actor logs out.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <type_traits>
#include <vector>

#include "endpoint/events/event_channel.h"
#include "endpoint/state_manager_trait.h"
#include "messaging/queue.h"
#include "model_service/model_service.h"
#include "types/events.h"
#include "types/models.h"
#include "types/preferences.h"
#include "types/requests.h"
#include "types/user_error.h"
#include "user/client/event_sender.h"
#include "user/credential/credential.h"
#include "user/v3/api_client.h"
#include "user/v3/records/endpoint.h"
#include "user/v3/records/logins.h"
#include "user/v3/records/models.h"
#include "utils/system_info/system_info.h"
#include "utils/tasks/runtime.h"

namespace talvo_sdk::user::v3 {

// With what a call names its user.
struct Authorization {
  std::string group_id;
  std::string endpoint_id;
  types::enums::AuthenticationMechanism mechanism;
  std::string access_token;
  std::uint64_t session;
};

class UserV3 : public ApiClient, private EventSender {
 public:
  using Result = Expected<void, UserError>;
  using Activation = Expected<types::structs::ActivationEventData, UserError>;

  // Sends nothing. The state manager outlives the client.
  UserV3(tasks::Runtime& runtime, types::enums::Environment environment, services::ServiceTable services,
         std::shared_ptr<const system_info::SystemInfo> system_info, messaging::Sender event_sender,
         endpoint::StateManagerTrait& state_manager, const endpoint::ProducerSetup& producer_setup,
         model_service::ModelDirectories model_directories);
  ~UserV3();

  // ---- Before a login

  // What it learns of the installation, the automatic login and the one by passcode need.
  Expected<types::structs::InstallerIdVerifyEventData, UserError> installer_id_verify_inner(
      const std::string& installer_id, const std::stop_token& stop);
  // The user receives a passcode for verify_email_passcode_inner().
  Result send_email_passcode_inner(const std::string& email, const std::stop_token& stop);

  // ---- Logins. `force` ends the user's session elsewhere.

  // `on_authenticated` is called when the service has accepted the ids, before the steps that follow.
  Activation activate_user_inner(
      const std::string& group_id, const std::string& user_id, bool force, const std::stop_token& stop,
      const std::function<void()>& on_authenticated = [] {});
  Activation auto_activate_user_inner(bool force, const std::stop_token& stop);
  Activation verify_email_passcode_inner(const std::string& passcode, bool force,
                                         const std::stop_token& stop);
  Activation oauth2_authenticate_inner(const types::structs::OAuth2Config& config,
                                       const std::stop_token& stop);
  Activation activate_api_key_inner(const std::string& api_key, const std::stop_token& stop);
  // With what the last login of this process has left behind.
  Activation cached_activate_user_inner(const std::stop_token& stop);

  bool is_activated() const;
  void set_is_activated(bool value);

  // ---- While a user is logged in

  // Failures are logged. When the user has moved to another group, the session ends.
  void update_endpoint_preferences(const types::structs::EndpointPreference& preference,
                                   const std::stop_token& stop);
  Result submit_onboarding_form_inner(const types::structs::OnboardingForm& form,
                                      const std::stop_token& stop);
  // If the service has answered for the same keys since the login, that holds during an outage, and when the
  // service is silent for 5 s. It doesn't when the service refuses for a reason of its own.
  Expected<std::vector<types::structs::EntitledModel>, UserError> get_entitled_models_inner(
      const std::vector<std::string>& model_keys, const std::stop_token& stop);

  // Asks which model files the user needs, and changes nothing. The owner hands them to the model service.
  Expected<model_service::ModelSelection, UserError> select_models(const std::stop_token& stop);
  model_service::ModelService& models() { return model_service_; }

  // Hands an event of the engine half to the state manager, or sends it as telemetry. Failures are logged.
  // Without a user it is dropped, and so is a type that the event service doesn't know.
  void handle_telemetry_event(types::enums::TelemetryEventType type, const std::string& json_data);

  // Renews the token first when it is about to expire.
  Expected<std::string, UserError> get_access_token(const std::stop_token& stop);

  // ---- Logout

  // Forgets the user, calls `on_logged_out` and then posts Deactivate with the reason, if the flag was set.
  // Only without a user, or when nobody hears the message, does it fail. A stop cuts off nothing but the
  // request that tells the identity service.
  Result deactivate_user_inner(const UserError& reason, const std::function<void()>& on_logged_out,
                               const std::stop_token& stop);

  // Runs `call(const Authorization&)` with a valid token, mostly for a request(). Its result is an Expected
  // with a UserError.
  template <typename Call>
  std::invoke_result_t<Call, const Authorization&> with_auth(const std::stop_token& stop, Call call) {
    const auto authorization = authorize(stop);
    if (!authorization) return fail(authorization.error());
    return call(*authorization);
  }

 private:
  struct UserV3Ref;  // all that changes, see user_v3_ref.h

  // ---- user_v3.cpp

  void notify_portal_auth() const;
  void group_migrated() const;

  // ---- tokens.cpp

  bool should_refresh_token() const;
  Result ensure_valid_token(const std::stop_token& stop);
  Expected<std::string, UserError> current_access_token() const;
  Expected<Authorization, UserError> authorize(const std::stop_token& stop);
  Result refresh_access_token();
  void end_session(const UserError& reason, std::uint64_t session) const;
  bool is_current(const Authorization& authorization) const;
  void heed_refusal(const UserError& refusal, const Authorization& refused) const;
  bool can_be_renewed(const UserCredential& credential) const;
  bool confirm_user(const Authorization& refused, const std::stop_token& stop);
  Expected<IssuedTokens, UserError> renew_tokens(const UserCredential& credential,
                                                 const std::string& api_key) const;
  Expected<IssuedTokens, UserError> oauth2_token_refresh(const std::string& refresh_token) const;
  Expected<IssuedTokens, UserError> api_key_token_refresh(const std::string& api_key) const;

  // ---- logins.cpp

  Expected<InstallerIdVerifyData, UserError> installer_data() const;
  Activation log_in(UserCredential credential, const IssuedTokens& tokens, const std::stop_token& stop,
                    const std::string& api_key = "");
  Result load_credential();
  Activation begin_session(const std::stop_token& stop);

  // ---- user_data.cpp

  Result fetch_all_user_data(const std::stop_token& stop);
  Result get_endpoint_details(const std::stop_token& stop);
  Result get_endpoint_preferences(const std::stop_token& stop);
  Result get_entitlements(const std::stop_token& stop);
  bool report_voice(const std::stop_token& stop);
  bool send_preference(const types::structs::EndpointPreference& preference, const std::stop_token& stop);

  // ---- entitled_models.cpp

  Expected<std::vector<types::structs::EntitledModel>, UserError> ask_for_entitled_models(
      const std::vector<std::string>& model_keys, const std::stop_token& stop);

  // ---- activation.cpp

  Activation get_activation_data() const;
  Expected<types::structs::HeartbeatEventData, UserError> build_heartbeat_event_data() const;
  void configure_state_after_activation(const types::structs::UserInfo& user,
                                        const types::structs::GroupInfo& group,
                                        const types::structs::Settings& settings,
                                        const std::stop_token& stop);

  // ---- heartbeat.cpp

  struct Changes {
    bool details;
    bool entitlements;
  };

  bool start_heartbeat();
  void heartbeat(const std::stop_token& stop);
  Result heartbeat_iteration(const Authorization& auth, const std::stop_token& stop);
  Expected<HeartbeatResponse, UserError> get_heartbeat_data(const Authorization& auth,
                                                            const std::stop_token& stop);
  Changes changes(const HeartbeatResponseData& stamps) const;

  // ---- model_releases.cpp

  using Releases = Expected<ModelReleasesResponse, UserError>;

  Result fetch_and_update_model_download_urls(std::vector<types::structs::ModelInfo>& models,
                                              const std::stop_token& stop);
  std::vector<Releases> get_releases_of_all(const std::vector<types::structs::ModelInfo>& models,
                                            const std::stop_token& stop);
  Releases get_model_releases(const std::string& query, const std::stop_token& stop);

  // ---- telemetry.cpp

  bool takes_events() const;
  endpoint::Result send_as_telemetry(types::enums::TelemetryEventType type, const std::string& json_data);

  // ---- logout.cpp

  void reset_state();
  std::optional<UserCredential> forget_user();
  void end_identity_session(const UserCredential& credential, const std::stop_token& stop) const;

  tasks::Runtime& runtime_;
  const std::shared_ptr<const system_info::SystemInfo> system_info_;
  endpoint::StateManagerTrait& state_manager_;
  model_service::ModelService model_service_;
  const std::unique_ptr<UserV3Ref> ref_;
};

}  // namespace talvo_sdk::user::v3
