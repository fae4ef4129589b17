// The logger of this folder's files.
#pragma once

#include "utils/log/log.h"

namespace talvo_sdk::user::v2 {

inline const logging::Logger log("talvo_sdk::user::v2", "UserV2");

}  // namespace talvo_sdk::user::v2
