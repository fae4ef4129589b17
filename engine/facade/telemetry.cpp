// The documents, their keys in the order in which the services know them.
#include "facade/telemetry.h"

#include <nlohmann/json.hpp>

namespace talvo::telemetry_helpers {
namespace {

using nlohmann::ordered_json;

// The names of users and machines may hold anything.
std::string ToText(const ordered_json& document) {
  return document.dump(-1, ' ', false, ordered_json::error_handler_t::replace);
}

}  // namespace

std::string BuildApplicationStartTelemetry(const MachineInfo& machine) {
  return ToText(
      {{"name", "ApplicationStart"},
       {"data", {{"username", machine.user_profile.user_name}, {"deviceId", machine.machine_name}}}});
}

std::string BuildRawUsageTelemetry(const std::vector<RawUsageStreamEntry>& streams) {
  ordered_json rows = ordered_json::array();
  for (const RawUsageStreamEntry& stream : streams) {
    rows.push_back({{"streamId", stream.stream_id},
                    {"featureKey", stream.feature_key},
                    {"parentFeatureKey", stream.parent_feature_key},
                    {"modelType", RawModelCode(stream.model_type)},
                    {"durationUs", stream.duration_us},
                    {"ended", stream.ended}});
  }
  return ToText({{"eventType", "RAW_USAGE"}, {"usage", {{"streams", std::move(rows)}}}});
}

}  // namespace talvo::telemetry_helpers
