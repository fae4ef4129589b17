// The properties of the events that the event service knows by name. It wants each with exactly these keys, in
// camelCase and as texts, however the engine half or the host has written them.
#pragma once

#include <string>

#include "utils/json/json.h"

namespace talvo_sdk::endpoint {

// The properties with the keys of that record and no others. When they can't be read, all are empty.
template <typename Record>
json::Any normalize_props(const json::Any& properties) {
  return json::to_any(json::from_any<Record>(properties).value_or(Record()));
}

// ---- Models and the application

struct FileNameProps {
  std::string file_name;

  void fields(json::Fields& f);
};

struct FileNameReasonProps {
  std::string file_name;
  std::string reason;

  void fields(json::Fields& f);
};

struct InstallerProps {
  std::string file_name;
  std::string version;

  void fields(json::Fields& f);
};

struct InstallerFailedProps {
  std::string file_name;
  std::string version;
  std::string reason;

  void fields(json::Fields& f);
};

struct AutoUpdateProps {
  std::string event_type;
  std::string version;

  void fields(json::Fields& f);
};

struct ModelSwitchProps {
  std::string file_name;
  std::string flow;

  void fields(json::Fields& f);
};

struct VoiceSelectedProps {
  std::string model_type;
  std::string voice_type;

  void fields(json::Fields& f);
};

struct SeKeyChangeEventProps {
  std::string change;
  std::string inbound_key;
  std::string outbound_key;

  void fields(json::Fields& f);
};

// ---- Sound

// The engine half sends numbers and flags, which become texts.
struct FrameDropsDetectedProps {
  json::AnyText duration_minutes;
  json::AnyText total_frame_drops;
  json::AnyText total_frame_drops_incoming_flow;
  json::AnyText process_cpu_available;
  json::AnyText process_cpu_p10;
  json::AnyText process_cpu_p50;
  json::AnyText process_cpu_p90;
  json::AnyText process_cpu_p99;
  json::AnyText process_memory_available;
  json::AnyText process_memory_mb;
  json::AnyText system_cpu_available;
  json::AnyText system_cpu_p10;
  json::AnyText system_cpu_p50;
  json::AnyText system_cpu_p90;
  json::AnyText system_cpu_p99;
  json::AnyText system_memory_available;

  void fields(json::Fields& f);
};

struct AecCallEngagedEventProps {
  std::string mic;
  std::string speaker;
  std::string physical_mic;
  std::string physical_speaker;

  void fields(json::Fields& f);
};

struct AecCallDisengagedEventProps {
  std::string mic;
  std::string speaker;
  std::string physical_mic;
  std::string physical_speaker;
  std::string reason;
  std::string failure_sub_reason;
  std::string device_role_changed;

  void fields(json::Fields& f);
};

struct VoicePersonalisationProps {
  std::string action;
  std::string event_type;
  std::string reason;
  std::string source;
  std::string used_mic;
  std::string model_version;

  void fields(json::Fields& f);
};

}  // namespace talvo_sdk::endpoint
