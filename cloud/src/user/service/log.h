// The logger of the user service's files.
#pragma once

#include "utils/log/log.h"

namespace talvo_sdk::user {

inline const logging::Logger log("talvo_sdk::user", "UserService");

}  // namespace talvo_sdk::user
