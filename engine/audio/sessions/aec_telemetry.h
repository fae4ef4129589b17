// What the services hear of echo cancellation: events as JSON, each with a "name" and its "properties".
#pragma once

#include <string>

namespace talvo {

struct AecDeviceSnapshot {
  std::string mic;  // the SDK's own devices
  std::string speaker;
  std::string physical_mic;  // those that they record from and play on
  std::string physical_speaker;
};

namespace telemetry_helpers {

std::string BuildAecCallEngagedTelemetry(const AecDeviceSnapshot& devices);
std::string BuildAecCallDisengagedTelemetry(const AecDeviceSnapshot& devices, const std::string& reason,
                                            const std::string& failure_sub_reason,
                                            const std::string& device_role_changed);

}  // namespace telemetry_helpers
}  // namespace talvo
