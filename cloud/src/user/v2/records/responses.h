// What the older account service answers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "types/enums.h"
#include "user/v2/records/user_info.h"

namespace talvo_sdk::user::v2 {

// ---- Logins

struct InstallerIdVerifyResponse {
  bool is_installer_id_valid = false;
  types::enums::AuthenticationMechanism activation_mechanism = types::enums::AuthenticationMechanism::Unknown;
  std::optional<std::string> workspace_key;
  std::string idp_connection_string;  // names the identity provider
  std::string installer_id;

  void fields(json::Fields& f);
};

// Of a login, and of the renewal of its tokens.
struct UserActivateResponse {
  bool success = false;
  bool is_auto_user_new = false;
  std::string message;
  std::string access_token;
  std::string refresh_token;
  bool is_logged_in = false;  // on another machine, when the login has not succeeded
  bool is_session_check = false;
  std::optional<std::string> last_machine;
  types::enums::ModelType model_type = types::enums::ModelType::Unknown;
  AgentInfo agent_info;
  types::enums::AuthenticationMechanism current_activation_mechanism =
      types::enums::AuthenticationMechanism::Unknown;
  std::string created_at;

  void fields(json::Fields& f);
};

struct IsActivatedResponse {
  bool success = false;
  bool is_logged_in = false;
  bool is_disabled = false;
  std::string last_machine;
  std::optional<std::string> reason;

  void fields(json::Fields& f);
};

struct UserAutoActivateResponse {
  bool success = false;
  types::enums::ModelType model_type = types::enums::ModelType::Unknown;
  types::enums::AuthenticationMechanism current_activation_mechanism =
      types::enums::AuthenticationMechanism::Unknown;
  AgentInfo agent_info;

  void fields(json::Fields& f);
};

// ---- While logged in

struct HeartbeatResponse {
  AppV2Config app_config;
  bool is_disabled = false;
  bool is_login_expired = false;
  bool success = false;

  void fields(json::Fields& f);
};

// A version of the application that the agent should have.
struct AppUpdateInfo {
  std::optional<std::string> version;
  std::optional<std::string> download_url;
  std::optional<std::string> sha256_hash;
  std::int32_t force_update = 0;  // days
  std::int32_t network_throttling_speed_in_kbps = 0;
  std::string update_start_time;
  std::string update_end_time;

  void fields(json::Fields& f);
};

struct ModelFileInfo {
  std::optional<std::string> file_name;
  std::optional<std::string> download_url;
  std::optional<std::string> sha256_hash;

  void fields(json::Fields& f);
};

// The models that the agent should have.
struct ModelsUpdateInfo {
  ModelFileInfo at;
  ModelFileInfo nc_in;
  ModelFileInfo nc_out;
  std::int32_t retention_limit = 0;  // how many versions of a model stay on disk

  void fields(json::Fields& f);
};

struct AppVersionDetailsResponse {
  AppUpdateInfo app;
  ModelsUpdateInfo models;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::user::v2
