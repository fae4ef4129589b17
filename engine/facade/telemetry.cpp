// The documents, their keys in the order in which the services know them.
#include "facade/telemetry.h"

#include <fmt/format.h>

#include <nlohmann/json.hpp>

namespace talvo::telemetry_helpers {
namespace {

// The names of users and machines may hold anything. Whole documents of the JSON library would end the
// process if memory ran out while they are destroyed.
std::string Quoted(const std::string& text) {
  return nlohmann::json(text).dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
}

}  // namespace

std::string BuildApplicationStartTelemetry(const MachineInfo& machine) {
  return fmt::format(R"({{"name":"ApplicationStart","data":{{"username":{},"deviceId":{}}}}})",
                     Quoted(machine.user_profile.user_name), Quoted(machine.machine_name));
}

std::string BuildRawUsageTelemetry(const std::vector<RawUsageStreamEntry>& streams) {
  std::vector<std::string> rows;
  for (const RawUsageStreamEntry& stream : streams) {
    rows.push_back(fmt::format(
        R"({{"streamId":{},"featureKey":{},"parentFeatureKey":{},"modelType":"{}","durationUs":{},"ended":{}}})",
        Quoted(stream.stream_id), Quoted(stream.feature_key), Quoted(stream.parent_feature_key),
        RawModelCode(stream.model_type), stream.duration_us, stream.ended));
  }
  return fmt::format(R"({{"eventType":"RAW_USAGE","usage":{{"streams":[{}]}}}})", fmt::join(rows, ","));
}

}  // namespace talvo::telemetry_helpers
