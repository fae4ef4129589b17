// The verification of an installer, the login, and what every login does once the agent is known.
#include "user/v2/log.h"
#include "user/v2/records/requests.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"
#include "utils/text/unicode.h"

namespace talvo_sdk::user::v2 {
namespace {

using types::enums::AuthenticationMechanism;
using types::structs::ModelInfo;

// The service wants an installer's id with every login.
constexpr const char* kInstallerIdPlaceholder = "installer-id-placeholder";

}  // namespace

Expected<types::structs::InstallerIdVerifyEventData, UserError> UserV2::installer_id_verify_inner(
    const std::string& installer_id, const std::stop_token& stop) {
  auto reply =
      api_.request<InstallerIdVerifyResponse>({V2Endpoint::InstallerVerify, installer_id}, stop, json::Any());
  if (!reply) return fail(reply.error());
  log.info("InstallerId resp {}", json::debug(*reply));
  if (reply->installer_id.empty()) reply->installer_id = installer_id;
  {
    const std::lock_guard lock(ref_->mutex);
    ref_->installer_verification = *reply;
  }
  types::structs::InstallerIdVerifyEventData outcome{{.success = reply->is_installer_id_valid}};
  outcome.installer_id = installer_id;
  outcome.group_id = reply->workspace_key.value_or("");
  outcome.app_config.endpoint_authentication_mode = {reply->activation_mechanism,
                                                     {reply->idp_connection_string}};
  outcome.status = static_cast<std::uint8_t>(system_info_->user.profile_type);
  return outcome;
}

UserV2::Activation UserV2::activate_user_inner(const std::string& group_id, const std::string& user_id,
                                               AuthenticationMechanism mechanism, bool force,
                                               const std::stop_token& stop,
                                               const std::function<void()>& on_answer) {
  log.info("activate_user group_id: {}, user_id: {}, force: {}", group_id, user_id, force);
  const auto identity = identify(text::trim(group_id), text::trim(user_id), mechanism);
  if (!identity) return fail(identity.error());
  const std::vector<ModelInfo> selected = stored_selection();
  const auto models = model_service_.get_models_for_request(selected);
  if (!models) return fail(models.error());

  const UserActivateRequest body{.skip_last_login_check = force,
                                 .activation_mechanism = mechanism,
                                 .app_version = system_info_->app_version.to_string(),
                                 .installer_id = identity->installer_id,
                                 .license_key = identity->login_id,
                                 .machine_name = system_info_->machine.name,
                                 .sys_domain_name = system_info_->user.domain_name,
                                 .sys_username = system_info_->user.user_name,
                                 .sys_user_profile_type = system_info_->user.profile_type,
                                 .models = *models,
                                 .os_type = system_info_->operating_system.name};
  const auto reply = api_.request<UserActivateResponse>({V2Endpoint::Authenticate}, stop, body);
  if (reply || reply.error().kind != UserError::ServerUnreachable) on_answer();
  if (!reply) return fail(reply.error());
  log.info("UserActivate resp {}", json::debug(*reply));
  if (!reply->success && reply->is_logged_in) return fail(UserError::SessionExists);
  if (reply->agent_info.is_disabled) return fail(UserError::UserDisabled);
  return keep_login(*reply, identity->workspace_key).and_then([&] { return begin_session(selected, stop); });
}

// A login id is the workspace's key and the agent's name with a hyphen between them, so the key may hold none.
Expected<UserV2::Identity, UserError> UserV2::identify(const std::string& group_id,
                                                       const std::string& user_id,
                                                       AuthenticationMechanism mechanism) const {
  const std::lock_guard lock(ref_->mutex);
  const auto& installation = ref_->installer_verification;
  const bool is_verified = installation && installation->is_installer_id_valid;
  const std::string installer_id = is_verified ? installation->installer_id : kInstallerIdPlaceholder;

  if (mechanism == AuthenticationMechanism::UserActivationKey) {
    if (group_id.empty() || user_id.empty() || group_id.find('-') != group_id.npos) {
      return fail(UserError::EmptyCredentials);
    }
    return Identity{installer_id, group_id, group_id + "-" + user_id};
  }
  if (mechanism == AuthenticationMechanism::AutoProvisioning) {
    const std::string key = is_verified ? installation->workspace_key.value_or(group_id) : group_id;
    if (key.empty()) return fail(UserError::InvalidInstallerId);
    const system_info::UserInfo& account = system_info_->user;
    return Identity{installer_id, key, fmt::format("{}-{}_{}", key, account.user_name, account.domain_name)};
  }
  return fail({UserError::UnknownError, "Unsupported authentication mechanism"});
}

// The models that were in use when the SDK last ended.
std::vector<ModelInfo> UserV2::stored_selection() {
  const std::lock_guard lock(ref_->store_mutex);
  const auto stored = ref_->record_store.load<UserV2Info>();
  return stored && *stored ? (*stored)->selected_models : std::vector<ModelInfo>();
}

UserV2::Result UserV2::keep_login(const UserActivateResponse& reply, const std::string& workspace_key) {
  UserCredential credential{.compat_version = UserCredential::kOlderService,
                            .environment = environment_,
                            .authentication_mechanism = AuthenticationMechanism::UserActivationKey,
                            .user_id = reply.agent_info.login_id,
                            .group_id = workspace_key};
  if (Result taken = set_tokens(credential, reply, runtime_.clock()); !taken) return taken;
  {
    const std::lock_guard no_renewal(ref_->refresh_lock);
    const std::lock_guard lock(ref_->mutex);
    ref_->credential_store.value = std::move(credential);
    if (const auto saved = ref_->credential_store.save(); !saved) {
      return fail({UserError::KeychainError, saved.error().text});
    }
    ref_->user_info = UserV2Info{.login_id = reply.agent_info.login_id,
                                 .workspace_key = workspace_key,
                                 .model_type = reply.model_type,
                                 .agent_info = reply.agent_info};
  }
  store_user_info("Failed to save agent info");
  return {};
}

// The tasks start last: after a failure nothing runs for a user who is not logged in.
UserV2::Activation UserV2::begin_session(const std::vector<ModelInfo>& selected,
                                         const std::stop_token& stop) {
  if (!selected.empty()) model_service_.set_selected_models(selected);
  report_model_versions(selected);
  const std::optional<UserV2Info> user = user_info();
  if (!user) {
    log.error("No User Info available");
    return fail({UserError::UnknownError, "No User Info available"});
  }
  Activation activation = user->to_activation_data();
  if (const Result sent = send_internal_update_preferences(*user, stop); !sent) return fail(sent.error());
  if (stop.stop_requested()) return stopped();
  if (!start_heartbeat()) return fail({UserError::UnknownError, "No thread for the heartbeat"});
  spawn_telemetry_promotion(user->agent_info.workspace_id);
  return activation;
}

}  // namespace talvo_sdk::user::v2
