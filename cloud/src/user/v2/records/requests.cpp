// The fields of the requests.
#include "user/v2/records/requests.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v2 {

void UserActivateRequest::fields(json::Fields& f) {
  f.required("skipLastLoginCheck", skip_last_login_check);
  f.required("activationMechanism", activation_mechanism);
  f.required("appVersion", app_version);
  f.required("installerId", installer_id);
  f.required("licenseKey", license_key);
  f.required("machineName", machine_name);
  f.required("sysDomainName", sys_domain_name);
  f.required("sysUsername", sys_username);
  f.required("sysUserProfileType", sys_user_profile_type);
  f.required("models", models);
  f.required("osType", os_type);
}

void UserIsActivatedRequest::fields(json::Fields& f) {
  f.required("workspaceKey", workspace_key);
  f.required("loginId", login_id);
  f.required("machineName", machine_name);
}

void UserAutoActivateRequest::fields(json::Fields& f) {
  f.required("workspaceKey", workspace_key);
  f.required("loginId", login_id);
  f.required("machineName", machine_name);
  f.required("appVersion", app_version);
  f.required("osType", os_type);
  f.required("models", models);
}

void UserReActivateRequest::fields(json::Fields& f) {
  f.required("workspaceKey", workspace_key);
  f.required("loginId", login_id);
}

void UserDeactivateRequest::fields(json::Fields& f) {
  f.required("loginId", login_id);
  f.required("machineName", machine_name);
}

void HeartbeatRequest::fields(json::Fields& f) {
  f.required("loginId", login_id);
  f.required("workspaceKey", workspace_key);
  f.required("machineName", machine_name);
  f.required("appVersion", app_version);
  f.required("isOnCall", is_on_call);
  f.required("onCallProcessName", on_call_process_name);
  f.required("models", models);
  f.required("osType", os_type);
}

void PreferenceMetadata::fields(json::Fields& f) {
  f.required("updatedBy", updated_by);
}

void AgentUpdatePreferencesRequest::fields(json::Fields& f) {
  f.required("loginId", login_id);
  f.required("preferenceName", preference_name);
  f.required("newValue", new_value);
  f.required("reason", reason);
  f.required("metadata", metadata);
}

void FeedbackDetail::fields(json::Fields& f) {
  f.required("feedbackId", feedback_id);
  f.required("workspaceId", workspace_id);
  f.required("agentId", agent_id);
  f.required("appVersion", app_version);
  f.required("description", description).shown_as_length();
  f.required("sentimentType", sentiment_type);
  f.required("attachmentName", attachment_name);
  f.required("trackingNumber", tracking_number);
  f.required("talvoUniqueId", talvo_unique_id);
  f.required("createdAtUtc", created_at_utc);
  f.required("attachment", attachment).shown_as_length();
}

void UserFeedbackRequest::fields(json::Fields& f) {
  f.required("loginId", login_id);
  f.required("feedbackDetail", feedback_detail);
}

}  // namespace talvo_sdk::user::v2
