// What the cloud half tells the engine half: the outcome of each operation, and news of the session.
//
// An outcome begins as SdkResult does. By default it is a failure; whoever reports a success says so:
//
//   SendPasscodeEventData sent{{.success = true}};
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "types/app_config.h"
#include "types/enums.h"
#include "types/models.h"
#include "types/preferences.h"
#include "types/settings.h"

namespace talvo_sdk::json {
class Fields;
}

namespace talvo_sdk::types::structs {

struct SdkResult {
  bool success = false;
  enums::SdkErrorKind error_type = enums::SdkErrorKind::UnknownFailure;  // tells nothing on success
  std::string message;
  std::string masked_message;  // what the log gets in place of a message that repeats a request

  void fields(json::Fields& f);
};

struct SendPasscodeEventData : SdkResult {};
struct DeactivationEventData : SdkResult {};
struct OnboardingEventData : SdkResult {};

struct FeedbackEventData {
  bool success = false;

  void fields(json::Fields& f);
};

struct HealthCheckEventData {
  bool heartbeat_succeeded = false;

  void fields(json::Fields& f);
};

// ---- The session

struct UserInfo {
  std::string id;
  std::string first_name;
  std::string last_name;
  bool onboarding_pending = false;  // the onboarding form is still to be filled in

  void fields(json::Fields& f);
};

struct GroupInfo {
  std::string id;
  std::string name;

  void fields(json::Fields& f);
};

// The result of a login.
struct ActivationEventData : SdkResult {
  std::string machine_name;
  std::string headset;
  std::string speaker;
  bool device_ready = false;
  UserInfo user;
  GroupInfo group;
  std::vector<enums::ModelType> supported_model_types;
  SdkFeatures sdk_features;
  Settings settings;
  Preferences preferences;
  // Of the older account service; empty and zero from the current one.
  std::string workspace_key;
  std::string login_id;
  std::int32_t agent_id = 0;
  std::int32_t team_id = 0;
  std::int32_t workspace_id = 0;

  void fields(json::Fields& f);
};

// What a heartbeat has brought of the user and the group.
struct HeartbeatEventData {
  UserInfo user;
  GroupInfo group;
  std::vector<enums::ModelType> supported_model_types;
  SdkFeatures sdk_features;
  Settings settings;

  void fields(json::Fields& f);
};

// With what the dashboard service knows the logged-in user.
struct PortalAuth {
  std::string group_id;
  std::string agent_id;
  std::string token;

  void fields(json::Fields& f);
};

// ---- The application

struct InstallerIdVerifyEventData : SdkResult {
  std::string installer_id;
  std::string group_id;
  AppConfig app_config;
  std::uint8_t status = 0;  // the profile type of the user's account on this machine

  void fields(json::Fields& f);
};

// A newer version of the application.
struct AutoUpdateEventData {
  std::string version;
  DownloadPreferences download_preferences;
  std::int32_t force_update_days = 0;
  std::string download_url;
  std::string sha_256_hash;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::types::structs
