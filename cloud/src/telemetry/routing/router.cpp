// Which keys each type of event has, and which operation takes them.
#include "telemetry/routing/router.h"

#include <fmt/format.h>

#include <filesystem>
#include <system_error>
#include <utility>
#include <vector>

#include "telemetry/routing/event_data.h"
#include "utils/log/log.h"

namespace talvo_sdk::telemetry {
namespace {

using Result = TelemetryTrait::Result;
using Type = types::enums::TelemetryEventType;

const logging::Logger router_log("talvo_sdk::telemetry::router", "TelemetryRouter");

Unexpected<TelemetryError> unreadable(std::string why) {
  return Unexpected<TelemetryError>({TelemetryError::SerializationError, std::move(why)});
}

struct Required {
  enum Kind { Text, Flag };
  const char* key;
  Kind kind = Text;
};

// In the order in which they are missed.
std::vector<Required> required_values(Type type) {
  switch (type) {
    case Type::ApplicationStart:
      return {{"username"}, {"deviceId"}};
    case Type::ApplicationExit:
      return {{"terminate_reason"}};
    case Type::AgentLogin:
      return {{"talvoId"}, {"workspaceKey"}};
    case Type::AgentLogout:
      return {{"workspace_key"}, {"reason"}};
    case Type::SynthesisEvent:
      return {{"enabled", Required::Flag}, {"context"}, {"reason"}, {"isMic", Required::Flag}};
    case Type::AudioSessionChanged:
      return {{"process_name"}, {"state"}};
    case Type::VoicePersonalisationEvent:
      return {{"action"}, {"eventType"}};
    case Type::CustomEvent:
      return {{"name"}};
    default:
      return {};
  }
}

Result check_required_values(Type type, const Reported& data) {
  for (const auto& [key, kind] : required_values(type)) {
    if (kind == Required::Text && !get_string(data, key))
      return unreadable(fmt::format("Missing '{}' field", key));
    if (kind == Required::Flag && !get_bool(data, key).has_value()) {
      return unreadable(fmt::format("Missing or invalid '{}' field", key));
    }
  }
  return {};
}

FrameDropsMetrics frame_drops(const Reported& data) {
  const auto number = [&](const char* key) { return get_optional_f64(data, key); };
  const auto available = [&](const char* key) { return get_optional_bool(data, key, true); };
  return {.duration_minutes = number("durationMinutes"),
          .total_frame_drops = get_optional_u64(data, "totalFrameDrops"),
          .total_frame_drops_incoming_flow = get_optional_u64(data, "totalFrameDropsIncomingFlow"),
          .system_cpu_p10 = number("systemCpuP10"),
          .system_cpu_p50 = number("systemCpuP50"),
          .system_cpu_p90 = number("systemCpuP90"),
          .system_cpu_p99 = number("systemCpuP99"),
          .process_cpu_p10 = number("processCpuP10"),
          .process_cpu_p50 = number("processCpuP50"),
          .process_cpu_p90 = number("processCpuP90"),
          .process_cpu_p99 = number("processCpuP99"),
          .process_memory_mb = number("processMemoryMB"),
          .system_cpu_available = available("systemCpuAvailable"),
          .process_cpu_available = available("processCpuAvailable"),
          .system_memory_available = available("systemMemoryAvailable"),
          .process_memory_available = available("processMemoryAvailable")};
}

Result dispatch(TelemetryTrait& telemetry, Type type, const Reported& data) {
  const auto text = [&](const char* key) { return get_optional_string(data, key); };
  const auto flag = [&](const char* key) { return get_optional_bool(data, key, false); };
  switch (type) {
    case Type::ApplicationStart:
      return telemetry.application_start(text("username"), text("deviceId"));
    case Type::ApplicationExit:
      return telemetry.application_exit(text("terminate_reason"));
    case Type::AgentLogin:
      return telemetry.agent_login(text("talvoId"), text("workspaceKey"), text("teamId"), text("agentId"),
                                   text("userId"), text("workspaceId"), text("modelType"),
                                   text("installerId"));
    case Type::AgentLogout:
      return telemetry.agent_logout(text("workspace_key"), text("reason"));
    case Type::SynthesisEvent:
      return telemetry.synthesis_event(flag("enabled"), text("context"), text("reason"), flag("isMic"),
                                       text("modelType"), text("agentReason"));
    case Type::AudioSessionChanged:
      return telemetry.audio_session_changed(
          text("process_name"), text("state"), flag("is_talvo_enabled"), flag("is_input_device_muted"),
          text("headset_in_use"), text("default_microphone"), text("model_version"), text("model_type"));
    case Type::ScreenLockEvent:
      return telemetry.screen_lock_event();
    case Type::ScreenUnlockEvent:
      return telemetry.screen_unlock_event();
    case Type::VoicePersonalisationEvent:
      return telemetry.voice_personalisation_event(text("action"), text("eventType"), text("reason"),
                                                   text("usedMic"), text("modelVersion"));
    case Type::CustomEvent:
      return telemetry.custom_event(text("name"), get_optional_properties(data));
    case Type::FrameDropsDetected:
      return telemetry.frame_drops_detected(frame_drops(data));
    default:
      router_log.warn("Unhandled event type");
      return Unexpected<TelemetryError>({TelemetryError::EventTypeNotSupported});
  }
}

}  // namespace

// The directory counts only for a service whose owner has named none.
Result ensure_preflight(TelemetryTrait& telemetry, types::enums::Environment environment) {
  if (telemetry.is_initialized()) return {};
  std::error_code unknown;
  const std::filesystem::path temporary = std::filesystem::temp_directory_path(unknown);
  Result result = telemetry.initialize_preflight((unknown ? "/tmp" : temporary) / "talvo",
                                                 "appinsights_telemetry", environment);
  return telemetry.is_initialized() ? Result() : result;  // another thread may have come first
}

Result route_telemetry_event(TelemetryTrait& telemetry, types::enums::Environment environment,
                             Type event_type, std::string_view json) {
  json::Document report(json);
  if (report.error()) return unreadable("Failed to parse JSON: " + report.error()->text);
  const Reported data = member(report.root(), "data");
  if (!data) return unreadable("Missing 'data' field in JSON");
  return ensure_preflight(telemetry, environment)
      .and_then([&] { return check_required_values(event_type, data); })
      .and_then([&] { return dispatch(telemetry, event_type, data); });
}

}  // namespace talvo_sdk::telemetry
