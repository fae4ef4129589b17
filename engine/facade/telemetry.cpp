// The documents, their keys in the order in which the services know them.
#include "facade/telemetry.h"

#include <fmt/format.h>

#include "common/json_text.h"

namespace talvo::telemetry_helpers {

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
