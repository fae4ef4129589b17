// The keys and the fixed values of the envelope.
#include "telemetry/sender/appinsights.h"

#include <utility>

namespace talvo_sdk::telemetry {

void AppInsightsData::fields(json::Fields& f) {
  f.required("baseType", base_type);
  f.required("baseData", base_data);
}

void AppInsightsEnvelope::fields(json::Fields& f) {
  f.required("iKey", instrumentation_key).secret();
  f.required("name", name);
  f.required("time", time);
  f.required("tags", tags);
  f.required("data", data);
}

json::Any AppInsightsWrapper::to_base_data(const std::string& name, json::Any properties, std::int32_t ver) {
  return {{"name", name}, {"properties", std::move(properties)}, {"ver", ver}};
}

AppInsightsEnvelope AppInsightsWrapper::create_envelope(const std::string& instrumentation_key,
                                                        json::Any base_data, Tags tags, times::Instant time) {
  tags.try_emplace("ai.device.type", "PC");
  AppInsightsEnvelope envelope;
  envelope.instrumentation_key =
      instrumentation_key.empty() ? "00000000-0000-0000-0000-000000000000" : instrumentation_key;
  envelope.time = times::to_text(time, {.fraction = times::Fraction::Milliseconds});
  envelope.tags = std::move(tags);
  envelope.data.base_data = std::move(base_data);
  return envelope;
}

Tags AppInsightsWrapper::create_application_tags(const std::optional<std::string>& session_id,
                                                 const std::optional<std::string>& user_id,
                                                 const std::optional<std::string>& auth_user_id,
                                                 const system_info::SystemInfo& host) {
  Tags tags = {{"ai.device.model", host.machine.model},
               {"ai.device.oemName", host.machine.manufacturer},
               {"ai.device.osVersion", host.operating_system.version},
               {"ai.application.ver", host.app_version.to_string()}};
  if (session_id) tags["ai.session.id"] = *session_id;
  if (user_id) tags["ai.user.id"] = *user_id;
  if (auth_user_id) tags["ai.user.authUserId"] = *auth_user_id;
  return tags;
}

}  // namespace talvo_sdk::telemetry
