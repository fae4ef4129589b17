// When a row is due, and when it is too old.
#include "telemetry/resiliency/stored_event.h"

#include <algorithm>
#include <utility>

#include "utils/json/json.h"
#include "utils/text/uuid.h"

namespace talvo_sdk::telemetry {

json::EnumNames json_names(EventStatus) {
  using enum EventStatus;
  static constexpr json::EnumName kNames[] = {
      {Pending, "Pending"}, {Failed, "Failed"}, {RateLimited, "RateLimited"}, {Succeeded, "Succeeded"}};
  return kNames;
}

times::Instant latest_retry(times::Instant now) {
  return {now.seconds + kUsualMaxEventAge.count(), now.nanoseconds};
}

StoredTelemetryEvent StoredTelemetryEvent::with_tags(TelemetryEvent event, std::string client_id, Tags tags,
                                                     times::Instant now) {
  return {.id = text::new_uuid(),
          .event = std::move(event),
          .tags = tags.empty() ? std::nullopt : std::optional(std::move(tags)),
          .created_at = now,
          .client_id = std::move(client_id)};
}

// The age is compared, not added to a time, where it might overflow.
bool StoredTelemetryEvent::is_expired(std::chrono::seconds max_age, times::Instant now) const {
  return std::pair(now.seconds - created_at.seconds, now.nanoseconds) >
         std::pair(max_age.count(), created_at.nanoseconds);
}

bool StoredTelemetryEvent::is_ready_for_retry(times::Instant now) const {
  if (status == EventStatus::RateLimited)
    return !retry_after || now >= *retry_after || *retry_after > latest_retry(now);
  return status == EventStatus::Pending;
}

void StoredTelemetryEvent::mark_rate_limited(std::uint64_t retry_after_seconds, times::Instant now) {
  const auto delay = std::min<std::uint64_t>(retry_after_seconds, kUsualMaxEventAge.count());
  status = EventStatus::RateLimited;
  ++retry_count;
  retry_after = {now.seconds + static_cast<std::int64_t>(delay), now.nanoseconds};
}

}  // namespace talvo_sdk::telemetry
