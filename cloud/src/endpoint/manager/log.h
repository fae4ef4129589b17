// The logger that all files of the state manager share.
#pragma once

#include "utils/log/log.h"

namespace talvo_sdk::endpoint {

inline const logging::Logger log("talvo_sdk::endpoint", "StateManager");

}  // namespace talvo_sdk::endpoint
