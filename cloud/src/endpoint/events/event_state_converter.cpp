// Which event has which properties, and the context that all of them get.
#include "endpoint/events/event_state_converter.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "endpoint/events/properties.h"

namespace talvo_sdk::endpoint {
namespace {

using types::enums::TelemetryEventType;

struct KnownEvent {
  std::string_view name;
  json::Any (*normalize)(const json::Any& properties);
};

// Custom events of any other name keep their properties as they are.
constexpr KnownEvent kKnownEvents[] = {
    {"ModelDownloadStarted", normalize_props<FileNameProps>},
    {"ModelDownloadSucceeded", normalize_props<FileNameProps>},
    {"ModelDownloadFailed", normalize_props<FileNameReasonProps>},
    {"ModelLoadFailedEvent", normalize_props<FileNameReasonProps>},
    {"InstallerDownloadStarted", normalize_props<InstallerProps>},
    {"InstallerDownloadSucceeded", normalize_props<InstallerProps>},
    {"InstallerDownloadFailed", normalize_props<InstallerFailedProps>},
    {"AutoUpdateAppUIEvent", normalize_props<AutoUpdateProps>},
    {"AutoUpdateTriggerEvent", normalize_props<AutoUpdateProps>},
    {"ModelSwitchEvent", normalize_props<ModelSwitchProps>},
    {"VoiceSelectedEvent", normalize_props<VoiceSelectedProps>},
    {"SeKeyChangeEvent", normalize_props<SeKeyChangeEventProps>},
    {"VoicePersonalisationEvent", normalize_props<VoicePersonalisationProps>},
    {"AecCallEngaged", normalize_props<AecCallEngagedEventProps>},
    {"AecCallDisengaged", normalize_props<AecCallDisengagedEventProps>},
};

ConvertedEvent with_properties(std::string name, json::Any properties) {
  ConvertedEvent event{std::move(name), json::Any::object()};
  event.data["properties"] = std::move(properties);
  return event;
}

std::optional<ConvertedEvent> convert_custom_event(json::Any data) {
  if (!data.contains("name") || !data["name"].is_string()) return std::nullopt;
  std::string name = data["name"].get<std::string>();
  if (name.empty()) return std::nullopt;

  if (!data.contains("properties")) data["properties"] = json::Any::object();
  const auto* const known = std::ranges::find(kKnownEvents, name, &KnownEvent::name);
  if (known != std::end(kKnownEvents)) data["properties"] = known->normalize(data["properties"]);

  if (name[0] >= 'A' && name[0] <= 'Z') name[0] += 'a' - 'A';
  return ConvertedEvent{std::move(name), std::move(data)};
}

struct Feature {
  std::string_view code;
  const ModelState& enabled;
};

void add_first_enabled(json::Any& data, const char* type_key, const char* version_key,
                       std::initializer_list<Feature> features) {
  for (const Feature& feature : features) {
    if (!feature.enabled.state) continue;
    data[type_key] = feature.code;
    data[version_key] = feature.enabled.model_in_use;
    return;
  }
}

}  // namespace

std::optional<ConvertedEvent> try_convert_to_event_state(TelemetryEventType type, std::string_view text) {
  auto report = json::read<json::Any>(text);
  if (!report) return std::nullopt;
  json::Any& data = report->contains("data") ? (*report)["data"] : *report;
  switch (type) {
    case TelemetryEventType::VoicePersonalisationEvent:
      return with_properties("voicePersonalisationEvent", normalize_props<VoicePersonalisationProps>(data));
    case TelemetryEventType::FrameDropsDetected:
      return with_properties("frameDropsDetectedEvent", normalize_props<FrameDropsDetectedProps>(data));
    case TelemetryEventType::CustomEvent:
      return convert_custom_event(std::move(data));
    default:
      return std::nullopt;
  }
}

void enrich_event_data(json::Any& data, const std::string& app_version, const std::string& app_generation,
                       const EndpointState& state) {
  if (!data.is_object()) return;
  data["state"] = true;
  data["appGeneration"] = app_generation;
  data["appVersion"] = app_version;

  const HardwareState& hardware = state.hardware_state;
  if (hardware.os) data["operatingSystem"] = *hardware.os;
  if (hardware.machine_id) data["machineName"] = *hardware.machine_id;
  if (hardware.processor) data["processor"] = *hardware.processor;

  add_first_enabled(data, "outboundModelType", "outboundModelVersion",
                    {{"AT", state.at_enabled_status},
                     {"NC", state.nc_enabled_status},
                     {"SE", state.se_enabled_status},
                     {"LT", state.lt_enabled_status}});
  add_first_enabled(data, "inboundModelType", "inboundModelVersion",
                    {{"AT", state.inbound_at_enabled_status},
                     {"NC", state.inbound_nc_enabled_status},
                     {"SE", state.inbound_se_enabled_status},
                     {"LT", state.inbound_lt_enabled_status}});
}

}  // namespace talvo_sdk::endpoint
