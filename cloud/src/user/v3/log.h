// The logger of this folder's files, and of those in models/.
#pragma once

#include "utils/log/log.h"

namespace talvo_sdk::user::v3 {

inline const logging::Logger log("talvo_sdk::user::v3", "UserV3");

}  // namespace talvo_sdk::user::v3
