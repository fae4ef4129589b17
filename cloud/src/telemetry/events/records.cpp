// The keys of the records. The event services and the rows in the database depend on their spelling.
#include "telemetry/events/records.h"

#include <fmt/format.h>

#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

bool deserialize_bool_from_string(const json::Value& in) {
  const std::string_view text = in.text();
  if (text == "True" || text == "true" || text == "TRUE") return true;
  if (text != "False" && text != "false" && text != "FALSE") {
    in.fail(fmt::format("Invalid boolean string: {}", text));
  }
  return false;
}

}  // namespace

json::EnumNames json_names(ProductType) {
  using enum ProductType;
  static constexpr json::EnumName kNames[] = {{AT, "AT"}, {NC, "NC"}, {Unknown, "Unknown"}};
  return kNames;
}

json::EnumNames json_names(SynthesisContext) {
  using enum SynthesisContext;
  static constexpr json::EnumName kNames[] = {
      {User, "User"},   {UserPreference, "UserPreference"}, {Admin, "Admin"}, {Application, "Application"},
      {Cache, "Cache"}, {Deactivation, "Deactivation"},     {None, "None"}};
  return kNames;
}

json::EnumNames json_names(AudioDeviceState) {
  using enum AudioDeviceState;
  static constexpr json::EnumName kNames[] = {
      {Inactive, "Inactive"}, {Active, "Active"}, {Expired, "Expired"}};
  return kNames;
}

void read_json(const json::Value& in, TextBool& flag) {
  flag.value = deserialize_bool_from_string(in);
}

void write_json(json::Writer& out, TextBool flag) {
  out.text(flag.value ? "True" : "False");
}

void write_debug(json::DebugText& out, TextBool flag) {
  json::write_debug(out, flag.value);
}

CommonProperties CommonProperties::of(const system_info::SystemInfo& host,
                                      types::enums::Environment environment) {
  return {.app_version = host.app_version.to_string(),
          .app_environment = environment,
          .app_generation = host.app_generation,
          .machine_name = host.machine.name};
}

void CommonProperties::fields(json::Fields& f) {
  f.required("AppVersion", app_version);
  f.required("AppEnvironment", app_environment);
  f.required("AppGeneration", app_generation);
  f.required("MachineName", machine_name);
  f.required("AgentTeamId", agent_team_id);
  f.required("AgentWorkspaceKey", agent_workspace_key);
  f.required("ProductType", product_type);
  f.debug_only("user_id", user_id);
  f.debug_only("workspace", workspace);
}

void ApplicationStartEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("Username", username);
  f.required("DeviceID", device_id);
  f.required("UserDomainName", user_domain_name);
  f.required("OperatingSystem", operating_system);
  f.required("OSVersion", os_version);
  f.required("ProcessorBrand", processor_brand);
  f.required("CPUModel", cpu_model);
  f.required("AvailableMemory", available_memory);
  f.required("ModelType", model_type);
}

void ApplicationExitEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("TerminateReason", terminate_reason);
  f.required("ModelType", model_type);
}

void AgentLoginEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("TalvoId", talvo_id);
  f.required("LoginId", login_id);
  f.required("OperatingSystem", operating_system);
  f.required("OSVersion", os_version);
  f.required("ModelVersion", model_version);
  f.required("ModelFileName", model_file_name);
  f.required("ModelSpecialization", model_specialization);
  f.required("Username", username);
  f.required("UserDomainName", user_domain_name);
  f.required("AutoLogin", auto_login);
  f.required("Auth0UserId", auth0_user_id);
  f.required("InstallerId", installer_id);
  f.required("ModelType", model_type);
  f.required("CPUModel", cpu_model);
}

void AgentLogoutEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("WorkspaceKey", workspace_key);
  f.required("LoginId", login_id);
  f.required("Reason", reason);
  f.required("ModelType", model_type);
}

void ScreenLockEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("ModelType", model_type);
}

void TalvoEnabledEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("Context", context);
  f.required("Reason", reason);
  f.required("Specialization", specialization);
  f.required("ModelType", model_type);
}

void TalvoDisabledEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("Context", context);
  f.required("Reason", reason);
  f.required("AgentReason", agent_reason);
  f.required("ModelType", model_type);
}

void AudioSessionStateChangedEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("ProcessName", process_name);
  f.required("State", state);
  f.required("ModelVersion", model_version);
  f.required("ModelSpecialization", model_specialization);
  f.required("IsTalvoEnabled", is_talvo_enabled);
  f.required("IsInputDeviceMuted", is_input_device_muted);
  f.required("HeadsetInUse", headset_in_use);
  f.required("ModelType", model_type);
  f.required("DefaultMicrophoneInSystemSounds", default_microphone_in_system_sounds);
}

void VoicePersonalisationEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.required("Action", action);
  f.required("Type", event_type);
  f.required("Reason", reason);
  f.required("UsedMic", used_mic);
  f.required("PersonalisationModelVersion", personalisation_model_version);
  f.required("ModelType", model_type);
}

void FrameDropsMetrics::fields(json::Fields& f) {
  f.required("DurationMinutes", duration_minutes);
  f.required("TotalFrameDrops", total_frame_drops);
  f.required("TotalFrameDropsIncomingFlow", total_frame_drops_incoming_flow);
  f.required("SystemCpuP10", system_cpu_p10);
  f.required("SystemCpuP50", system_cpu_p50);
  f.required("SystemCpuP90", system_cpu_p90);
  f.required("SystemCpuP99", system_cpu_p99);
  f.required("ProcessCpuP10", process_cpu_p10);
  f.required("ProcessCpuP50", process_cpu_p50);
  f.required("ProcessCpuP90", process_cpu_p90);
  f.required("ProcessCpuP99", process_cpu_p99);
  f.required("ProcessMemoryMB", process_memory_mb);
  f.required("SystemCpuAvailable", system_cpu_available);
  f.required("ProcessCpuAvailable", process_cpu_available);
  f.required("SystemMemoryAvailable", system_memory_available);
  f.required("ProcessMemoryAvailable", process_memory_available);
}

void FrameDropsDetectedEvent::fields(json::Fields& f) {
  f.embedded("common", common);
  f.embedded("metrics", metrics);
  f.required("ModelType", model_type);
}

void CustomEvent::fields(json::Fields& f) {
  f.required("name", name);
  f.required("properties", properties);
}

void TranscriptPublishEvent::fields(json::Fields& f) {
  f.required("callId", call_id);
  f.required("groupId", group_id);
  f.required("transcriptState", transcript_state);
  f.required("utterances", utterances);
}

void RawEvent::fields(json::Fields& f) {
  f.required("event_type", event_type);
  f.required("json_data", json_data).shown_as_length();
}

}  // namespace talvo_sdk::telemetry
