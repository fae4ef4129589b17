// The Application Insights envelope, in which the older account service takes events:
//
//   {"iKey":"...","name":"AppEvents","time":"2025-06-15T08:00:00.250Z","tags":{"ai.device.type":"PC",...},
//    "data":{"baseType":"EventData","baseData":{"name":"ScreenLockEvent","properties":{...},"ver":2}}}
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "telemetry/resiliency/stored_event.h"
#include "utils/json/json.h"
#include "utils/system_info/system_info.h"
#include "utils/text/times.h"

namespace talvo_sdk::telemetry {

struct AppInsightsData {
  std::string base_type = "EventData";
  json::Any base_data;

  void fields(json::Fields& f);
};

struct AppInsightsEnvelope {
  std::string instrumentation_key;
  std::string name = "AppEvents";  // the event's own is in the base data
  std::string time;
  Tags tags;
  AppInsightsData data;

  void fields(json::Fields& f);
};

struct AppInsightsWrapper {
  static json::Any to_base_data(const std::string& name, json::Any properties, std::int32_t ver);

  // An empty key stands for the GUID of zeros.
  static AppInsightsEnvelope create_envelope(const std::string& instrumentation_key, json::Any base_data,
                                             Tags tags, times::Instant time);

  static Tags create_application_tags(const std::optional<std::string>& session_id,
                                      const std::optional<std::string>& user_id,
                                      const std::optional<std::string>& auth_user_id,
                                      const system_info::SystemInfo& host);
};

}  // namespace talvo_sdk::telemetry
