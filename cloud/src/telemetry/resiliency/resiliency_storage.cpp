// How both stores turn an age into a time.
#include "telemetry/resiliency/resiliency_storage.h"

#include <algorithm>

namespace talvo_sdk::telemetry {

using namespace std::chrono;

ResiliencyStorage::Result<times::Instant> ResiliencyStorage::cut_off(seconds age) const {
  constexpr seconds kYearZero = sys_days(year(0) / 1 / 1).time_since_epoch();
  const times::Instant moment = now();
  // Compares before it subtracts, so no age can overflow the subtraction below. `kYearZero` is
  // negative, which makes the limit the seconds since the year 0.
  if (age < seconds::zero() || age > seconds(moment.seconds) - kYearZero) {
    return Unexpected<ResiliencyError>({ResiliencyError::StorageError, "Invalid duration: out of range"});
  }
  return times::Instant{moment.seconds - age.count(), moment.nanoseconds};
}

ResiliencyStorage::Result<times::Instant> ResiliencyStorage::cut_off_in_hours(std::uint64_t hours) const {
  // One hour more could overflow as seconds. The capped value still reaches far behind the year 0,
  // so `cut_off` refuses it.
  constexpr std::uint64_t kMostHours = seconds::max().count() / 3600;
  return cut_off(std::chrono::hours(std::min(hours, kMostHours)));
}

}  // namespace talvo_sdk::telemetry
