// The log of a telemetry service, for the files of this folder.
#pragma once

#include "utils/log/log.h"

namespace talvo_sdk::telemetry {

inline const logging::Logger log("talvo_sdk::telemetry::service", "Telemetry");

}  // namespace talvo_sdk::telemetry
