// An event while it waits for its delivery: one row of a retry store.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>

#include "telemetry/events/event.h"
#include "utils/text/times.h"

namespace talvo_sdk::telemetry {

// For the envelope, as they were when the event was stored.
using Tags = std::map<std::string, std::string>;

// How long an event is tried, unless its service says otherwise. There is no other limit.
inline constexpr std::chrono::seconds kUsualMaxEventAge = std::chrono::hours(48);

// No row is told to wait beyond this. One that seems to was written before the clock was set back, and is due.
times::Instant latest_retry(times::Instant now);

// Only Pending and RateLimited are ever written; a row that is done with is deleted.
enum class EventStatus : std::uint8_t { Pending, Failed, RateLimited, Succeeded };
std::span<const json::EnumName> json_names(EventStatus);

struct StoredTelemetryEvent {
  std::string id;  // a UUID
  TelemetryEvent event;
  std::optional<Tags> tags;
  EventStatus status = EventStatus::Pending;
  std::uint32_t retry_count = 0;
  times::Instant created_at;
  std::optional<times::Instant> last_attempt_at;
  std::optional<times::Instant> retry_after;  // of a rate limit
  std::string client_id;

  // A new row. Without tags it has none.
  static StoredTelemetryEvent with_tags(TelemetryEvent event, std::string client_id, Tags tags,
                                        times::Instant now);

  bool is_expired(std::chrono::seconds max_age, times::Instant now) const;
  bool is_ready_for_retry(times::Instant now) const;

  // Counts the attempt. A delay above 48 hours counts as that.
  void mark_rate_limited(std::uint64_t retry_after_seconds, times::Instant now);
};

}  // namespace talvo_sdk::telemetry
