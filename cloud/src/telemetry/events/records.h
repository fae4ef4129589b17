// The record of each kind of event. Every key is always written, and needed when a record is read.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "telemetry/events/transcript.h"
#include "types/enums.h"
#include "utils/system_info/system_info.h"

namespace talvo_sdk::telemetry {

using Properties = std::map<std::string, std::string>;

// The product that the agent's model belongs to.
enum class ProductType : std::uint8_t { AT, NC, Unknown };
// What has switched the voice engine on or off.
enum class SynthesisContext : std::uint8_t {
  User,
  UserPreference,
  Admin,
  Application,
  Cache,
  Deactivation,
  None,
};
enum class AudioDeviceState : std::uint8_t { Inactive, Active, Expired };

std::span<const json::EnumName> json_names(ProductType);
std::span<const json::EnumName> json_names(SynthesisContext);
std::span<const json::EnumName> json_names(AudioDeviceState);

// A truth value that travels as the text "True" or "False".
struct TextBool {
  bool value = false;
};
void read_json(const json::Value& in, TextBool& flag);
void write_json(json::Writer& out, TextBool flag);
void write_debug(json::DebugText& out, TextBool flag);

// Where an event comes from. Its keys stand first among those of the record that carries it.
struct CommonProperties {
  std::string app_version;
  types::enums::Environment app_environment = types::enums::Environment::Production;
  std::string app_generation;
  std::string machine_name;
  std::string agent_team_id;
  std::string agent_workspace_key;
  std::string product_type = "Unknown";
  std::string user_id;  // these two are never written
  std::string workspace;

  // Knows nothing of an agent.
  static CommonProperties of(const system_info::SystemInfo& host, types::enums::Environment environment);
  void fields(json::Fields& f);
};

// ---- The application

struct ApplicationStartEvent {
  CommonProperties common;
  std::string username;
  std::string device_id;
  std::string user_domain_name;
  std::string operating_system;
  std::string os_version;
  std::string processor_brand;
  std::string cpu_model;
  std::string available_memory;  // in KiB
  ProductType model_type = ProductType::Unknown;

  void fields(json::Fields& f);
};

struct ApplicationExitEvent {
  CommonProperties common;
  std::string terminate_reason;
  ProductType model_type = ProductType::Unknown;

  void fields(json::Fields& f);
};

// ---- The agent

struct AgentLoginEvent {
  CommonProperties common;
  std::string talvo_id;
  std::string login_id;
  std::string operating_system;
  std::string os_version;
  std::string model_version;
  std::string model_file_name;
  std::string model_specialization;
  std::string username;  // of the operating system
  std::string user_domain_name;
  std::string auto_login;
  std::string auth0_user_id;  // at the identity provider
  std::string installer_id;
  ProductType model_type = ProductType::Unknown;
  std::string cpu_model;

  void fields(json::Fields& f);
};

struct AgentLogoutEvent {
  CommonProperties common;
  std::string workspace_key;
  std::string login_id;
  std::string reason;
  ProductType model_type = ProductType::Unknown;

  void fields(json::Fields& f);
};

struct ScreenLockEvent {
  CommonProperties common;
  ProductType model_type = ProductType::Unknown;

  void fields(json::Fields& f);
};
struct ScreenUnlockEvent : ScreenLockEvent {};

// ---- The voice engine. "Incoming" is the voice that the agent hears, the others are for the microphone.

struct TalvoEnabledEvent {
  CommonProperties common;
  SynthesisContext context = SynthesisContext::None;
  std::string reason;
  std::string specialization;
  ProductType model_type = ProductType::Unknown;

  void fields(json::Fields& f);
};
struct TalvoEnabledIncomingEvent : TalvoEnabledEvent {};

struct TalvoDisabledEvent {
  CommonProperties common;
  SynthesisContext context = SynthesisContext::None;
  std::string reason;
  std::string agent_reason;
  ProductType model_type = ProductType::Unknown;

  void fields(json::Fields& f);
};
struct TalvoDisabledIncomingEvent : TalvoDisabledEvent {};

struct AudioSessionStateChangedEvent {
  CommonProperties common;
  std::string process_name;
  AudioDeviceState state = AudioDeviceState::Inactive;
  std::string model_version;
  std::string model_specialization;
  TextBool is_talvo_enabled;
  TextBool is_input_device_muted;
  std::string headset_in_use;
  ProductType model_type = ProductType::Unknown;
  std::string default_microphone_in_system_sounds;

  void fields(json::Fields& f);
};

struct VoicePersonalisationEvent {
  CommonProperties common;
  std::string action;
  std::string event_type;
  std::string reason;
  std::string used_mic;
  std::string personalisation_model_version;
  std::string model_type;  // any text, unlike in the other records

  void fields(json::Fields& f);
};

// The frames lost in a period, and how busy the machine was. P10 to P99 are percentiles.
struct FrameDropsMetrics {
  double duration_minutes = 0;
  std::uint64_t total_frame_drops = 0;
  std::uint64_t total_frame_drops_incoming_flow = 0;
  double system_cpu_p10 = 0, system_cpu_p50 = 0, system_cpu_p90 = 0, system_cpu_p99 = 0;
  double process_cpu_p10 = 0, process_cpu_p50 = 0, process_cpu_p90 = 0, process_cpu_p99 = 0;
  double process_memory_mb = 0;
  bool system_cpu_available = true;
  bool process_cpu_available = true;
  bool system_memory_available = true;
  bool process_memory_available = true;

  void fields(json::Fields& f);
};

struct FrameDropsDetectedEvent {
  CommonProperties common;
  FrameDropsMetrics metrics;
  ProductType model_type = ProductType::Unknown;

  void fields(json::Fields& f);
};

// ---- Without the common properties

struct CustomEvent {
  std::string name;
  Properties properties;

  void fields(json::Fields& f);
};

struct TranscriptPublishEvent {
  std::string call_id;
  std::string group_id;
  TranscriptState transcript_state = TranscriptState::InProgress;
  std::vector<Utterance> utterances;

  void fields(json::Fields& f);
};

// A body that its producer has written already.
struct RawEvent {
  types::enums::TelemetryEventType event_type = types::enums::TelemetryEventType::CustomEvent;
  std::string json_data;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::telemetry
