// The client of the older account service, for customers who have not moved to the current one. An agent
// there belongs to a workspace and has one product.
//
//   UserV2 client(runtime, delivery, environment, services, directories, system_info, sender);
//   const auto login = client.activate_user_inner("42", "7", mechanism, false, stop);
//   if (!login) return fail(login.error().text());
//   client.set_is_activated(true);
//   sender.post(Messages::Activate{*login});
//
// Its owner has the same duties as that of the current client, and a stop does the same: see v3/user_v3.h. The
// two share the entry in the key store and the model directories, and nothing else.
//
// While a user is logged in, a heartbeat runs. It posts HealthCheck and HeartBeat each time, and
// ShouldDeactivate when the session can't go on. Telemetry is collected until the service has told where that
// of the workspace goes; a task asks for that from the login on, until it knows.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "model_service/model_service.h"
#include "telemetry/service/delivery.h"
#include "telemetry/service/telemetry_trait.h"
#include "user/client/event_sender.h"
#include "user/credential/credential.h"
#include "user/directories.h"
#include "user/v2/api_client.h"
#include "user/v2/records/responses.h"
#include "utils/tasks/runtime.h"

namespace talvo_sdk::user::v2 {

// With what a call names its agent.
struct AuthInfo {
  ApiCall call(V2Endpoint endpoint) const { return {endpoint, std::to_string(agent_id), access_token}; }

  std::string login_id;
  std::string workspace_key;
  std::string access_token;
  std::int32_t agent_id = 0;
  std::int32_t workspace_id = 0;
};

class UserV2 : private EventSender {
 public:
  using Result = Expected<void, UserError>;
  using Activation = Expected<types::structs::ActivationEventData, UserError>;

  // Sends nothing and opens no file. The Delivery outlives the client.
  UserV2(tasks::Runtime& runtime, telemetry::Delivery& delivery, types::enums::Environment environment,
         const services::ServiceTable& services, const Directories& directories,
         std::shared_ptr<const system_info::SystemInfo> system_info, const messaging::Sender& event_sender);
  ~UserV2();

  void close_idle_connections() const { api_.close_idle_connections(); }

  // ---- Logins

  // What it learns of the installation goes with every later login.
  Expected<types::structs::InstallerIdVerifyEventData, UserError> installer_id_verify_inner(
      const std::string& installer_id, const std::stop_token& stop);

  // By user access key, or automatically: then the installation names the workspace, and the user's account on
  // this machine the agent. `on_answer` is called once the service has been reached, whatever it says.
  Activation activate_user_inner(
      const std::string& group_id, const std::string& user_id,
      types::enums::AuthenticationMechanism mechanism, bool force, const std::stop_token& stop,
      const std::function<void()>& on_answer = [] {});
  // With the credential of this process's last login, and the record that it has stored.
  Activation cached_activate_user_inner(const std::stop_token& stop);

  bool is_activated() const;
  void set_is_activated(bool value);

  // ---- While a user is logged in

  Result update_endpoint_preferences_inner(const types::structs::EndpointPreference& preference,
                                           const std::stop_token& stop);

  // Renews the token first when it is about to expire.
  Expected<AuthInfo, UserError> get_auth_info(const std::stop_token& stop);
  // False when the service has refused it.
  Expected<bool, UserError> submit_feedback(const AuthInfo& auth, bool sentiment,
                                            const std::string& description,
                                            const std::filesystem::path& archive,
                                            const std::stop_token& stop) const;

  // Asks which model files the user needs; the owner hands them to the model service. Posts AutoUpdateEvent,
  // because the same reply names the newest application.
  Expected<model_service::ModelSelection, UserError> select_models(const std::stop_token& stop);
  model_service::ModelService& models() { return model_service_; }

  // ---- Telemetry. Failures are logged.

  void handle_telemetry_event(types::enums::TelemetryEventType type, const std::string& json);
  // Drops the events that still wait for an address.
  void discard_preflight();

  // ---- The end

  // Forgets the user whatever the service answers, calls `on_logged_out` and then posts Deactivate with the
  // reason. It fails only when nobody hears that. A stop cuts off nothing but the request.
  Result deactivate_user_inner(const UserError& reason, const std::function<void()>& on_logged_out,
                               const std::stop_token& stop);
  // Stores the user's record with the selected models, for the next login. It sends nothing.
  void save_user_info();

 private:
  struct UserV2Ref;  // all that changes, see user_v2_ref.h

  // ---- user_v2.cpp

  std::optional<UserV2Info> user_info() const;
  void store_user_info(std::string_view failure, std::vector<types::structs::ModelInfo> selected = {});

  // ---- login.cpp

  struct Identity {
    std::string installer_id;
    std::string workspace_key;
    std::string login_id;
  };

  Expected<Identity, UserError> identify(const std::string& group_id, const std::string& user_id,
                                         types::enums::AuthenticationMechanism mechanism) const;
  std::vector<types::structs::ModelInfo> stored_selection();
  Result keep_login(const UserActivateResponse& reply, const std::string& workspace_key);
  Activation begin_session(const std::vector<types::structs::ModelInfo>& selected,
                           const std::stop_token& stop);

  // ---- cached_login.cpp

  struct LastLogin {
    UserV2Info record;
    UserCredential credential;
  };

  Expected<LastLogin, UserError> load_last_login();
  std::optional<UserV2Info> load_user_info();
  std::optional<UserCredential> load_credential();
  Result check_agent_is_free(const UserCredential& credential, const std::stop_token& stop) const;
  Result revive_tokens(const UserCredential& credential, const std::stop_token& stop);
  Expected<UserAutoActivateResponse, UserError> auto_activate_user(const LastLogin& last,
                                                                   const std::stop_token& stop) const;

  // ---- tokens.cpp

  Result ensure_valid_token(const std::stop_token& stop);
  Result refresh_access_token();
  void end_session(const UserError& reason) const;
  Expected<UserActivateResponse, UserError> renew_tokens(const UserCredential& credential) const;
  bool can_be_renewed(const UserCredential& credential) const;
  std::optional<UserCredential> current_credential() const;

  // ---- heartbeat.cpp

  bool start_heartbeat();
  void heartbeat(const std::stop_token& stop);
  Result heartbeat_iteration(const AuthInfo& auth, const std::stop_token& stop);
  Expected<HeartbeatResponse, UserError> send_heartbeat(const AuthInfo& auth, const std::stop_token& stop);

  // ---- preferences.cpp

  Result send_internal_update_preferences(const UserV2Info& user, const std::stop_token& stop);
  void set_fallback_nc_synthesis(bool is_enabled);

  // ---- telemetry.cpp

  void report_model_versions(const std::vector<types::structs::ModelInfo>& selected);
  void spawn_telemetry_promotion(std::int32_t workspace_id);

  // ---- logout.cpp

  std::optional<AuthInfo> forget_user();
  void end_session(const AuthInfo& auth, const std::stop_token& stop) const;

  tasks::Runtime& runtime_;
  const types::enums::Environment environment_;
  const std::shared_ptr<const system_info::SystemInfo> system_info_;
  const ApiClient api_;
  const std::shared_ptr<telemetry::TelemetryTrait> telemetry_;
  model_service::ModelService model_service_;
  const std::unique_ptr<UserV2Ref> ref_;
};

}  // namespace talvo_sdk::user::v2
