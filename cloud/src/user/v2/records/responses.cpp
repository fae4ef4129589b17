// The fields of the replies. The log shows no token and no query of a link.
#include "user/v2/records/responses.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v2 {

void InstallerIdVerifyResponse::fields(json::Fields& f) {
  f.required("isInstallerIdValid", is_installer_id_valid);
  f.required("activationMechanism", activation_mechanism);
  f.optional("workspaceKey", workspace_key);
  f.defaulted("idpConnectionString", idp_connection_string);
  f.defaulted("installerId", installer_id);
}

void UserActivateResponse::fields(json::Fields& f) {
  f.required("success", success);
  f.defaulted("isAutoUserNew", is_auto_user_new);
  f.required("message", message);
  f.required("accessToken", access_token).secret();
  f.required("refreshToken", refresh_token).secret();
  f.required("isLoggedIn", is_logged_in);
  f.required("isSessionCheck", is_session_check);
  f.optional("lastMachine", last_machine);
  f.required("modelType", model_type);
  f.required("agentInfo", agent_info);
  f.required("currentActivationMechanism", current_activation_mechanism);
  f.required("createdAt", created_at);
}

void IsActivatedResponse::fields(json::Fields& f) {
  f.required("success", success);
  f.required("isLoggedIn", is_logged_in);
  f.required("isDisabled", is_disabled);
  f.required("lastMachine", last_machine);
  f.optional("reason", reason);
}

void UserAutoActivateResponse::fields(json::Fields& f) {
  f.required("success", success);
  f.required("modelType", model_type);
  f.required("currentActivationMechanism", current_activation_mechanism);
  f.required("agentInfo", agent_info);
}

void HeartbeatResponse::fields(json::Fields& f) {
  f.required("appConfig", app_config);
  f.required("isDisabled", is_disabled);
  f.required("isLoginExpired", is_login_expired);
  f.required("success", success);
}

void AppUpdateInfo::fields(json::Fields& f) {
  f.optional("version", version);
  f.optional("downloadUrl", download_url).shown_without_query();
  f.optional("sha256Hash", sha256_hash);
  f.required("forceUpdate", force_update);
  f.required("networkThrottlingSpeedInKbps", network_throttling_speed_in_kbps);
  f.required("updateStartTime", update_start_time);
  f.required("updateEndTime", update_end_time);
}

void ModelFileInfo::fields(json::Fields& f) {
  f.optional("fileName", file_name);
  f.optional("downloadUrl", download_url).shown_without_query();
  f.optional("sha256Hash", sha256_hash);
}

void ModelsUpdateInfo::fields(json::Fields& f) {
  f.required("at", at);
  f.required("ncIn", nc_in);
  f.required("ncOut", nc_out);
  f.required("retentionLimit", retention_limit);
}

void AppVersionDetailsResponse::fields(json::Fields& f) {
  f.required("app", app);
  f.required("models", models);
}

}  // namespace talvo_sdk::user::v2
