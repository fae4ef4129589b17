// Time stamps, on the shared reader and writer of times.
#include "utils/time_utils/time_utils.h"

#include <algorithm>

#include <fmt/format.h>

#include "utils/text/times.h"

namespace talvo_sdk::time_utils {
namespace {

std::uint64_t since_epoch(times::Instant instant) {
  // Without the lower bound, a time before 1970 would wrap around to a huge unsigned number.
  return static_cast<std::uint64_t>(std::max<std::int64_t>(instant.seconds, 0));
}

}  // namespace

std::uint64_t current_timestamp(const tasks::Clock& clock) {
  return since_epoch(times::Instant::from(clock.wall_now()));
}

std::uint64_t iso8601_to_epoch_secs(std::string_view text) {
  // A text that can't be read becomes the default instant, so callers can't tell it from 1970
  // itself.
  return since_epoch(times::parse(text).value_or(times::Instant()));
}

std::string current_utc_iso8601_millis(const tasks::Clock& clock) {
  return times::to_text(times::Instant::from(clock.wall_now()), {.fraction = times::Fraction::Milliseconds});
}

Expected<std::string, std::string> utc_rfc3339_to_group_tz(std::string_view time, std::string_view zone) {
  // The time is read first, so its error is the one reported when both arguments are bad.
  const auto instant = times::parse(time);
  if (!instant) {
    return Unexpected<std::string>(fmt::format("Invalid UTC time '{}': {}", time, instant.error()));
  }
  // The offset depends on the instant as well as the zone: London has +01:00 in July and none in
  // January.
  const auto offset = times::utc_offset(zone, *instant);
  if (!offset) {
    return Unexpected<std::string>(fmt::format("Invalid timezone '{}': {}", zone, offset.error()));
  }
  return times::to_text(*instant, {.fraction = times::Fraction::Milliseconds, .offset = *offset});
}

}  // namespace talvo_sdk::time_utils
