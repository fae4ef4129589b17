// What the older account service is sent. Every key is always written.
#pragma once

#include <cstdint>
#include <string>

#include "model_service/packaged_models.h"
#include "types/enums.h"
#include "types/preferences.h"
#include "utils/system_info/system_info.h"
#include "utils/text/times.h"

namespace talvo_sdk::user::v2 {

// ---- Logins and logout

struct UserActivateRequest {
  bool skip_last_login_check = false;  // logs in although the agent has a session elsewhere
  types::enums::AuthenticationMechanism activation_mechanism = types::enums::AuthenticationMechanism::Unknown;
  std::string app_version;
  std::string installer_id;
  std::string license_key;  // the login id
  std::string machine_name;
  std::string sys_domain_name;
  std::string sys_username;
  system_info::ProfileType sys_user_profile_type = system_info::ProfileType::Unknown;
  model_service::PackagedModels models;
  std::string os_type;

  void fields(json::Fields& f);
};

// Asks whether the agent has a session elsewhere.
struct UserIsActivatedRequest {
  std::string workspace_key;
  std::string login_id;
  std::string machine_name;

  void fields(json::Fields& f);
};

// Logs in again with the token of an earlier login.
struct UserAutoActivateRequest {
  std::string workspace_key;
  std::string login_id;
  std::string machine_name;
  std::string app_version;
  std::string os_type;
  model_service::PackagedModels models;

  void fields(json::Fields& f);
};

// Renews the tokens.
struct UserReActivateRequest {
  std::string workspace_key;
  std::string login_id;

  void fields(json::Fields& f);
};

struct UserDeactivateRequest {
  std::string login_id;
  std::string machine_name;

  void fields(json::Fields& f);
};

// ---- While logged in

struct HeartbeatRequest {
  std::string login_id;
  std::string workspace_key;
  std::string machine_name;
  std::string app_version;
  bool is_on_call = false;
  std::string on_call_process_name;
  model_service::PackagedModels models;
  std::string os_type;

  void fields(json::Fields& f);
};

struct PreferenceMetadata {
  std::string updated_by;

  void fields(json::Fields& f);
};

// It can only be written.
struct AgentUpdatePreferencesRequest {
  std::string login_id;
  std::string preference_name;
  types::enums::ValueType new_value;
  std::string reason;
  PreferenceMetadata metadata;

  void fields(json::Fields& f);
};

struct FeedbackDetail {
  std::int32_t feedback_id = 0;
  std::int32_t workspace_id = 0;
  std::int32_t agent_id = 0;
  std::string app_version;
  std::string description;
  std::string sentiment_type;  // "Positive" or "Negative"
  std::string attachment_name;
  std::string tracking_number;
  std::string talvo_unique_id;
  times::Instant created_at_utc;
  std::string attachment;  // the archive of the logs, in base64

  void fields(json::Fields& f);
};

struct UserFeedbackRequest {
  std::string login_id;
  FeedbackDetail feedback_detail;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::user::v2
