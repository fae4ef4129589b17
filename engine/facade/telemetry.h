// What the engine half tells the services about itself, as JSON for TalvoSDK::send_telemetry_event().
#pragma once

#include <string>
#include <vector>

#include "common/machine_info.h"
#include "metering/raw_usage.h"

namespace talvo::telemetry_helpers {

std::string BuildApplicationStartTelemetry(const MachineInfo& machine);
std::string BuildRawUsageTelemetry(const std::vector<RawUsageStreamEntry>& streams);

}  // namespace talvo::telemetry_helpers
