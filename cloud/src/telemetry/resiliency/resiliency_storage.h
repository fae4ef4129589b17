// A retry store: where events wait until they are delivered or given up. One keeps them in memory
// (memory_storage.h), one in a table of the database (sqlite_store.h).
//
// Several services may share a store's rows; each sees those of its own client id. A row is due when it is
// Pending, or RateLimited and its time has come. Rows come oldest first, and those of equal age in the order in
// which they were stored. Any thread may use a store.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "telemetry/resiliency/resiliency_error.h"
#include "telemetry/resiliency/stored_event.h"
#include "utils/expected.h"
#include "utils/tasks/clock.h"

namespace talvo_sdk::telemetry {

class ResiliencyStorage {
 public:
  template <typename T>
  using Result = Expected<T, ResiliencyError>;
  using Event = std::optional<StoredTelemetryEvent>;
  using Events = std::vector<StoredTelemetryEvent>;

  virtual ~ResiliencyStorage() = default;

  virtual Result<void> initialize() = 0;
  virtual Result<void> close() = 0;

  // ---- What delivery needs

  virtual Result<void> store_event(const StoredTelemetryEvent& event) = 0;
  // The oldest row that is due, with this moment as its last attempt. It stays in the store.
  virtual Result<Event> get_next_event_for_processing(const std::string& client_id) = 0;
  // These three fail with EventNotFound when the row is gone. The last one leaves it, and tells whether `delete_event`
  // would succeed.
  virtual Result<void> update_event_status(const StoredTelemetryEvent& event) = 0;
  virtual Result<void> delete_event(const std::string& id) = 0;
  virtual Result<void> try_delete_event(const std::string& id) = 0;
  // Whatever their status. Returns how many they were.
  virtual Result<std::uint64_t> delete_expired_events(const std::string& client_id,
                                                      std::chrono::seconds max_age) = 0;

  // ---- Looking at what waits

  virtual Result<Event> get_next_pending_event(const std::string& client_id) = 0;
  Result<Event> peek_next_pending_event(const std::string& client_id) {
    return get_next_pending_event(client_id);
  }
  virtual Result<Events> get_pending_events(const std::string& client_id) = 0;
  Result<Events> get_events_ready_for_retry(const std::string& client_id) {
    return get_pending_events(client_id);
  }
  virtual Result<bool> has_pending_events(const std::string& client_id) = 0;
  virtual Result<std::uint64_t> count_pending_events(const std::string& client_id) = 0;
  virtual Result<Events> get_expired_events(const std::string& client_id, std::chrono::seconds max_age) = 0;
  virtual Result<Event> get_event_by_id(const std::string& id) = 0;

  // Deletes the Succeeded and Failed rows of all clients that are that old, and returns how many they were.
  virtual Result<std::uint64_t> cleanup_old_events(std::uint64_t hours) = 0;

 protected:
  explicit ResiliencyStorage(const tasks::Clock& clock) : clock_(clock) {}

  times::Instant now() const { return times::Instant::from(clock_.wall_now()); }
  // The moment that long ago. One before the year 0, which has no text, is a StorageError.
  Result<times::Instant> cut_off(std::chrono::seconds age) const;
  Result<times::Instant> cut_off_in_hours(std::uint64_t hours) const;

 private:
  const tasks::Clock& clock_;
};

}  // namespace talvo_sdk::telemetry
