// The properties of the telemetry events about models, each as the text of a JSON object.
#pragma once

#include <string>

#include "talvo/enums.h"

namespace talvo::telemetry_helpers {

// A direction has gone over to another file, or has failed to.
std::string BuildModelSwitchEventPropsJson(ModelType type, DeviceType side, const std::string& file_name);
std::string BuildModelLoadFailedEventPropsJson(ModelType type, DeviceType side, const std::string& file_name);

// A direction has loaded another of the models in its file.
std::string BuildSEKeyChangeEventPropsJson(DeviceType side, const std::string& outbound_key,
                                           const std::string& inbound_key);
std::string BuildModelKeyChangeEventPropsJson(ModelType type, DeviceType side,
                                              const std::string& outbound_key,
                                              const std::string& inbound_key);

}  // namespace talvo::telemetry_helpers
