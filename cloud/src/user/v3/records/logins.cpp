// The fields of the login records.
//
// The log never shows an e-mail address: log files leave the machine with the user's feedback.
#include "user/v3/records/logins.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {

void InstallerIdVerifyData::fields(json::Fields& f) {
  f.required("installerId", installer_id);
  f.required("accountId", account_id);
  f.required("groupId", group_id);
  f.required("status", status);
  f.required("appConfig", app_config);
}

void UakAuthenticateRequest::fields(json::Fields& f) {
  f.required("appVersion", app_version).leave_out_empty();
  f.required("machineName", machine_name).leave_out_empty();
  f.required("groupId", group_id);
  f.required("accountId", account_id).leave_out_empty();
  f.required("userId", user_id);
  f.required("force", force);
}

void AutoActivateRequest::fields(json::Fields& f) {
  f.required("userId", user_id);
  f.required("sysUserName", sys_user_name);
  f.required("sysDomainName", sys_domain_name);
  f.required("installerId", installer_id);
  f.required("force", force);
}

void AuthenticateResponseData::fields(json::Fields& f) {
  f.required("accessToken", access_token);
  f.required("refreshToken", refresh_token).secret();
  f.required("refreshTokenExpiresAt", refresh_token_expires_at);
}

void AuthenticateResponse::fields(json::Fields& f) {
  f.required("data", data);
  f.required("message", message);
  f.required("success", success);
}

void SendEmailPasscodeRequest::fields(json::Fields& f) {
  f.required("email", email).shown_as("***");
}

void SendEmailPasscodeResponseData::fields(json::Fields& f) {
  f.required("email", email).shown_as("***");
  f.required("sentAt", sent_at);
  f.required("flowId", flow_id);
  f.required("message", message).shown_as_length();
}

void SendEmailPasscodeResponse::fields(json::Fields& f) {
  f.required("message", message).shown_as_length();
  f.required("data", data);
}

void VerifyEmailPasscodeRequest::fields(json::Fields& f) {
  f.required("clientId", client_id);
  f.required("email", email).shown_as("***");
  f.required("flowId", flow_id);
  f.required("installerId", installer_id);
  f.required("code", code).secret();
  f.required("force", force);
}

void PasscodeUser::fields(json::Fields& f) {
  f.required("email", email).shown_as("***");
  f.required("firstName", first_name);
  f.required("lastName", last_name);
  f.required("userId", user_id);
}

void VerifyEmailPasscodeResponseData::fields(json::Fields& f) {
  AuthenticateResponseData::fields(f);
  f.required("accountId", account_id);
  f.required("groupId", group_id);
  f.required("isNewUser", is_new_user);
  f.required("user", user);
}

void SubmitOnboardingFormResponse::fields(json::Fields& f) {
  f.required("success", success);
  f.optional("message", message);
  f.required("statusCode", status_code);
}

}  // namespace talvo_sdk::user::v3
