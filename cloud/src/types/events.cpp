// The fields of the event records.
#include "types/events.h"

#include "utils/json/json.h"

namespace talvo_sdk::types::structs {

// Supplies the members of the event records, with their keys, to the json helpers through a
// json::Fields object. Members are handed over in call order, and the debug texts show them in
// that order. Records built on SdkResult either inherit its three fields unchanged or call it
// first and then add their own.
void SdkResult::fields(json::Fields& f) {
  f.debug_only("success", success);
  f.debug_only("error_type", error_type);
  // An empty masked_message counts as no mask, so message "m" alone is shown as "m". Both branches
  // name a member of the same type, so the result refers to that member and not to a temporary.
  f.debug_only("message", masked_message.empty() ? message : masked_message);
}

void FeedbackEventData::fields(json::Fields& f) {
  f.required("success", success);
}

void HealthCheckEventData::fields(json::Fields& f) {
  f.debug_only("heartbeat_succeeded", heartbeat_succeeded);
}

void UserInfo::fields(json::Fields& f) {
  f.debug_only("id", id);
  f.debug_only("first_name", first_name);
  f.debug_only("last_name", last_name);
  f.debug_only("onboarding_pending", onboarding_pending);
}

void GroupInfo::fields(json::Fields& f) {
  f.debug_only("id", id);
  f.debug_only("name", name);
}

void ActivationEventData::fields(json::Fields& f) {
  // This function hides the one in SdkResult and isn't virtual: without this call success,
  // error_type and message would be missing from the text.
  SdkResult::fields(f);
  f.debug_only("machine_name", machine_name);
  f.debug_only("headset", headset);
  f.debug_only("speaker", speaker);
  f.debug_only("device_ready", device_ready);
  f.debug_only("user", user);
  f.debug_only("group", group);
  f.debug_only("supported_model_types", supported_model_types);
  f.debug_only("sdk_features", sdk_features);
  f.debug_only("settings", settings);
  f.debug_only("preferences", preferences);
  f.debug_only("workspace_key", workspace_key);
  f.debug_only("login_id", login_id);
  f.debug_only("agent_id", agent_id);
  f.debug_only("team_id", team_id);
  f.debug_only("workspace_id", workspace_id);
}

void HeartbeatEventData::fields(json::Fields& f) {
  f.debug_only("user", user);
  f.debug_only("group", group);
  f.debug_only("supported_model_types", supported_model_types);
  f.debug_only("sdk_features", sdk_features);
  f.debug_only("settings", settings);
}

void PortalAuth::fields(json::Fields& f) {
  f.debug_only("group_id", group_id);
  f.debug_only("agent_id", agent_id);
  // Keeps the credential out of debug texts, which show "***REDACTED***" in its place.
  f.debug_only("token", token).secret();
}

void InstallerIdVerifyEventData::fields(json::Fields& f) {
  SdkResult::fields(f);
  f.debug_only("installer_id", installer_id);
  f.debug_only("group_id", group_id);
  f.debug_only("app_config", app_config);
  f.debug_only("status", status);
}

void AutoUpdateEventData::fields(json::Fields& f) {
  f.debug_only("version", version);
  f.debug_only("download_preferences", download_preferences);
  f.debug_only("force_update_days", force_update_days);
  f.debug_only("download_url", download_url).shown_without_query();
  f.debug_only("sha_256_hash", sha_256_hash);
}

}  // namespace talvo_sdk::types::structs
