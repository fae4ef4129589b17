// The two events, both with the devices of the engagement.
#include "audio/sessions/aec_telemetry.h"

#include <fmt/format.h>

#include "common/json_text.h"

namespace talvo::telemetry_helpers {
namespace {

// Builds both events as text with fmt. This part yields the four device members without braces
// around them, so that either event can place them first in its "properties" and add its own after
// them.
std::string DeviceMembers(const AecDeviceSnapshot& devices) {
  return fmt::format(R"("mic":{},"speaker":{},"physicalMic":{},"physicalSpeaker":{})", Quoted(devices.mic),
                     Quoted(devices.speaker), Quoted(devices.physical_mic), Quoted(devices.physical_speaker));
}

}  // namespace

std::string BuildAecCallEngagedTelemetry(const AecDeviceSnapshot& devices) {
  // Doubled braces print as one. The run of three opens the object and then the field; of the five
  // that close, one ends the field and four print the two closing braces.
  return fmt::format(R"({{"name":"AecCallEngaged","properties":{{{}}}}})", DeviceMembers(devices));
}

std::string BuildAecCallDisengagedTelemetry(const AecDeviceSnapshot& devices, const std::string& reason,
                                            const std::string& failure_sub_reason,
                                            const std::string& device_role_changed) {
  // The two literals form one format string, so the braces opened in the first are closed in the
  // second.
  return fmt::format(R"({{"name":"AecCallDisengaged","properties":{{{},)"
                     R"("reason":{},"failureSubReason":{},"deviceRoleChanged":{}}}}})",
                     DeviceMembers(devices), Quoted(reason), Quoted(failure_sub_reason),
                     Quoted(device_role_changed));
}

}  // namespace talvo::telemetry_helpers
