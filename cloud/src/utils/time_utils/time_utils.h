// Time stamps in the forms that the services expect of the cloud half. For anything else see
// utils/text/times.h.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "utils/expected.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::time_utils {

// Whole seconds since 1970; 0 while the clock stands before that.
std::uint64_t current_timestamp(const tasks::Clock& clock);

// The same of an RFC 3339 text; 0 when it can't be read or lies before 1970.
std::uint64_t iso8601_to_epoch_secs(std::string_view text);

// "2024-03-01T08:15:00.000Z"
std::string current_utc_iso8601_millis(const tasks::Clock& clock);

// An RFC 3339 time as the clocks in the group's time zone show it: "2024-03-01T13:45:00.000+05:30".
Expected<std::string, std::string> utc_rfc3339_to_group_tz(std::string_view time, std::string_view zone);

}  // namespace talvo_sdk::time_utils
