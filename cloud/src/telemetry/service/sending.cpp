// The two ways of an event: into the store, or at once to the server with the store as the fallback.
#include <fmt/format.h>

#include <chrono>
#include <utility>

#include "telemetry/service/event_store.h"
#include "telemetry/service/log.h"
#include "telemetry/service/telemetry_service.h"
#include "utils/json/json.h"

namespace talvo_sdk::telemetry {

using namespace std::chrono_literals;
using Result = TelemetryTrait::Result;

// ---- Into the store

Result TelemetryService::send_raw_event(types::enums::TelemetryEventType event_type, std::string json_data) {
  return send_event(RawEvent{event_type, std::move(json_data)});
}

Result TelemetryService::enqueue_event(TelemetryEvent event) {
  return send_event(std::move(event));
}

Result TelemetryService::send_event(TelemetryEvent event) {
  if (!initialized_) {
    log.error("Cannot send event - service not initialized: {}", json::debug(event));
    return not_initialized();
  }
  if (const Result stored = store_event_immediately_sync(std::move(event)); !stored) {
    log.error("Failed to store event immediately: {}", json::debug(stored.error()));
    return initialization_error("Failed to store event: " + stored.error().text());
  }
  worker_.wake();
  return {};
}

// The row gets its time under the lock, so that no older one is written after it has left. Rows of the same
// moment differ by a nanosecond each, and so keep their order on the way from memory to the table.
Result TelemetryService::store_event_immediately_sync(TelemetryEvent event) {
  const auto current = config();
  if (!current) return not_initialized();
  Tags tags = current->sender->build_appinsights_tags();

  const std::lock_guard lock(storage_mutex_);
  if (!store_) return initialization_error("No direct storage available for immediate storage");
  if (delivery_.storing_token().stop_requested())
    return initialization_error("The SDK's time to end is over");
  const tasks::Clock::WallTime now = delivery_.clock().wall_now();
  since_last_moment_ = std::exchange(last_moment_, now) == now ? since_last_moment_ + 1ns : 0ns;
  const auto row = StoredTelemetryEvent::with_tags(std::move(event), current->client_name, std::move(tags),
                                                   times::Instant::from(now + since_last_moment_));
  if (const auto stored = store_->store(row); !stored) {
    return initialization_error("Direct storage error: " + stored.error().text());
  }
  log.debug("Event {} stored directly in database", row.id);
  return {};
}

// ---- At once

Result TelemetryService::send_event_synchronously(TelemetryEvent event, const std::stop_token& stop) {
  if (!initialized_) {
    log.error("Cannot send event synchronously — service not initialized: {}", json::debug(event));
    return not_initialized();
  }
  if (delivery_.is_ending()) return send_event(std::move(event));
  const auto current = config();
  if (!current) return not_initialized();

  std::stop_source cut_off;
  const std::stop_callback by_caller(stop, [&] { cut_off.request_stop(); });
  const std::stop_callback by_end(delivery_.ending_token(), [&] { cut_off.request_stop(); });
  const auto sent = current->sender->send_event(event, times::Instant::from(delivery_.clock().wall_now()),
                                                cut_off.get_token());
  if (!sent) return handle_synchronous_failure(event, sent.error());
  log.info("Event sent synchronously");
  return {};
}

Result TelemetryService::handle_synchronous_failure(const TelemetryEvent& event, const SendFailure& failure) {
  const std::string error = json::debug(failure.error);
  switch (failure.kind) {
    case SendFailure::Cancelled:
      return fallback_to_db_storage(event, "Cancelled");
    case SendFailure::TimedOut:
      log.warn("Synchronous send timed out (5s), falling back to DB");
      return fallback_to_db_storage(event, "Timeout after 5s");
    case SendFailure::Unanswered:
    case SendFailure::Failed:
      log.warn("Synchronous send failed (retryable): {}, falling back to DB", error);
      return fallback_to_db_storage(event, "Send error: " + error);
    case SendFailure::Refused:
      log.warn("Synchronous send failed (non-retryable): {}, discarding", error);
      break;
    case SendFailure::Unsendable:
      log.warn("Synchronous send failed (non-HTTP error): {}, discarding", error);
      break;
  }
  return Unexpected<TelemetryError>(failure.error);
}

Result TelemetryService::fallback_to_db_storage(const TelemetryEvent& event, const std::string& reason) {
  if (const Result stored = store_event_immediately_sync(event); !stored) {
    log.error("Failed to store event in DB: {}, event: {}", json::debug(stored.error()), json::debug(event));
    return initialization_error(
        fmt::format("Failed to send synchronously and store event: {}, Storage error: {}", reason,
                    stored.error().text()));
  }
  log.info("Event stored in DB after send failure, notifying worker");
  worker_.wake();
  return {};
}

}  // namespace talvo_sdk::telemetry
