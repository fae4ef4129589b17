// The records that cross the bridge between the engine half and the cloud half, by value. They hold plain
// texts, lists, numbers and enumerations; nothing is optional.
//
// Many are the cloud half's own records under a second name. Those below stand here because they differ:
//   - Where the cloud half has an optional value, there is the value and a has_ flag beside it, or an empty
//     text.
//   - Enumerations that come from the engine half are bytes of any value. What lies out of range is taken as
//     told beside the byte, never refused.
//
// The cloud half converts them, see conversions.h.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "types/calls.h"
#include "types/enums.h"
#include "types/events.h"
#include "types/models.h"
#include "types/preferences.h"
#include "types/requests.h"
#include "types/settings.h"

namespace talvo_sdk::xlink {

using types::enums::AuthenticationMechanism;
using types::enums::Environment;
using types::enums::ModelType;
using types::enums::SdkErrorKind;
using types::enums::TelemetryEventType;
using types::enums::VoiceType;

using types::structs::AutoUpdateEventData;
using types::structs::CallInfo;
using types::structs::CallListEventData;
using types::structs::CallMetrics;
using types::structs::CommonLtConfiguration;
using types::structs::CommonPreferences;
using types::structs::CommonSettings;
using types::structs::DeactivationEventData;
using types::structs::DownloadPreferences;
using types::structs::EntitledModel;
using types::structs::EntitledModelDownloadLink;
using types::structs::EntitledModelParam;
using types::structs::FeedbackEventData;
using types::structs::GroupInfo;
using types::structs::HealthCheckEventData;
using types::structs::LanguageAttributes;
using types::structs::LtAudioCrossfadeConfig;
using types::structs::LtTranscriptionConfig;
using types::structs::MicrophoneVolumeConfiguration;
using types::structs::OnboardingEventData;
using types::structs::OnboardingForm;
using types::structs::SdkFeature;
using types::structs::SdkFeatures;
using types::structs::SdkResult;
using types::structs::SendPasscodeEventData;
using types::structs::SpeakerEnrollmentConfig;
using types::structs::SpeakerVolumeConfiguration;
using types::structs::UserInfo;
using types::structs::WidgetConfiguration;

// ---- To the cloud half

struct SdkInitConfig {
  std::uint8_t env = 3;        // an Environment; above 3: production
  std::string logs_dir;        // of the log files
  std::string config_dir;      // of the database
  std::string model_dir;       // of the models that came with the application
  std::string dyn_models_dir;  // of downloaded models
};

enum class LogLevel : std::uint8_t { Trace, Debug, Info, Warn, Error };

struct OAuth2Config {
  std::uint8_t mechanism = 6;  // an AuthenticationMechanism; above 6: unknown
  std::string code;
  std::string code_verifier;
  std::string audience;
  std::string redirect_uri;
};

// One changed preference. Only the value that value_type names counts.
struct UserPreferences {
  std::uint8_t value_type = 0;  // 0 bool, 1 int, 2 string, 3 speaker enrolment; above 3: the bool false
  std::string preference_key;
  std::int32_t int_value = 0;
  bool bool_value = false;
  std::string string_value;
  SpeakerEnrollmentConfig speaker_enrollment_config;  // all empty: none
  std::string reason;
  std::string updated_by;
};

struct UpdateInsightFeedbackItem {
  std::string feedback_type;
  std::string rating;
  std::string dislike_reason;  // empty: none
};

struct UpdateCallInsightsData {
  std::string additional_comments;
  std::vector<UpdateInsightFeedbackItem> feedback_items;
};

// ---- Settings

struct LtConfiguration : CommonLtConfiguration {
  LtAudioCrossfadeConfig lt_audio_crossfade_config;
  bool has_lt_audio_crossfade_config = false;
};

struct QsiConfiguration {
  bool qsi_action_items = false;
  bool qsi_discussion_points = false;
  bool qsi_fraud_alerts = false;
  bool qsi_free_text_notes = false;
  std::string stt_model_version;
  std::string pii_model_version;
  std::string eoc_model_version;
  std::string inbound_model_parameters;
  std::string outbound_model_parameters;
};

struct OptionalSettings {
  bool outbound_requested_synthesis_state = false;
  bool has_outbound_requested_synthesis_state = false;
  bool inbound_requested_synthesis_state = false;
  bool has_inbound_requested_synthesis_state = false;
  LtConfiguration lt_configuration;
  bool has_lt_configuration = false;
  QsiConfiguration qsi_configuration;
  bool has_qsi_configuration = false;
};

struct Settings : CommonSettings, OptionalSettings {};

struct Preferences : CommonPreferences {
  SpeakerEnrollmentConfig speaker_enrollment;  // all empty: none
};

// ---- Models

struct ModelInfo {
  ModelType model_type = ModelType::Unknown;
  bool is_download_required = false;
  std::string model_version;  // as it is shown: "2.1.4"
  bool is_outbound = false;
  std::string source_accent;
  std::string target_accent;
  std::uint32_t model_retentions_limit = 0;
  std::string destination_path;
  std::string ml_model_key;
  bool is_dynamic = true;
};

struct SelectedModelsEventData {
  std::vector<ModelInfo> models;
};

// ---- The session

struct ActivationEventData : SdkResult {
  std::string machine_name;
  std::string headset;
  std::string speaker;
  bool device_ready = false;
  UserInfo user;
  GroupInfo group;
  std::vector<ModelType> supported_model_types;
  SdkFeatures sdk_features;
  bool has_sdk_features = false;
  Settings settings;
  Preferences preferences;
  std::string workspace_key;
  std::string login_id;
  std::int32_t agent_id = 0;
  std::int32_t team_id = 0;
  std::int32_t workspace_id = 0;
};

struct HeartbeatEventData {
  UserInfo user;
  GroupInfo group;
  std::vector<ModelType> supported_model_types;
  SdkFeatures sdk_features;
  bool has_sdk_features = false;
  Settings settings;
};

struct AuthConfig {
  AuthenticationMechanism mode = AuthenticationMechanism::Unknown;
  std::string idp_id;
};

struct AppConfig {
  std::vector<AuthConfig> default_authentication_modes;
  AuthConfig endpoint_authentication_mode;
};

struct InstallerIdVerifyEventData : SdkResult {
  std::string installer_id;
  std::string group_id;
  AppConfig app_config;
  std::uint8_t status = 0;
};

// ---- Call insights

struct InsightsFeedback {
  std::string rating;  // empty: no feedback
  std::string reason;
};

struct InsightsSummary {
  std::string content;
  InsightsFeedback feedback;
};

struct InsightsActionItems {
  std::vector<std::string> content;
  InsightsFeedback feedback;
};

struct InsightsDiscussionPoints {
  std::vector<std::string> discussion_points;
  InsightsFeedback feedback;
};

struct InsightsAlert {
  std::string alert_type;
  std::string content;
  std::string severity;
};

struct InsightsData {
  std::string call_id;
  std::string start_time;
  std::string end_time;
  std::string analysis_status;
  CallMetrics metrics;
  InsightsSummary summary;
  InsightsActionItems action_items;
  InsightsDiscussionPoints discussion_points;
  std::vector<InsightsAlert> alerts;
  std::string additional_comments;
};

struct CallInsightsEventData {
  SdkResult result;
  std::string call_id;
  InsightsData data;
};

}  // namespace talvo_sdk::xlink
