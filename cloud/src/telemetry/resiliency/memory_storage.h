// The retry store for events that no database takes. They end with it, or when it is closed. It holds a thousand; a
// producer keeps what is refused then, if it can.
//
// An event that is stored again, or updated, replaces the one with its id as a whole.
#pragma once

#include <map>
#include <mutex>
#include <unordered_map>

#include "telemetry/resiliency/resiliency_storage.h"

namespace talvo_sdk::telemetry {

class MemoryStorage final : public ResiliencyStorage {
 public:
  explicit MemoryStorage(const tasks::Clock& clock) : ResiliencyStorage(clock) {}

  Result<void> initialize() override { return {}; }
  Result<void> close() override;

  Result<void> store_event(const StoredTelemetryEvent& event) override;
  Result<Event> get_next_event_for_processing(const std::string& client_id) override;
  Result<void> update_event_status(const StoredTelemetryEvent& event) override;
  Result<void> delete_event(const std::string& id) override;
  Result<void> try_delete_event(const std::string& id) override;
  Result<std::uint64_t> delete_expired_events(const std::string& client_id,
                                              std::chrono::seconds max_age) override;

  Result<Event> get_next_pending_event(const std::string& client_id) override;
  Result<Events> get_pending_events(const std::string& client_id) override;
  Result<bool> has_pending_events(const std::string& client_id) override;
  Result<std::uint64_t> count_pending_events(const std::string& client_id) override;
  Result<Events> get_expired_events(const std::string& client_id, std::chrono::seconds max_age) override;
  Result<Event> get_event_by_id(const std::string& id) override;
  Result<std::uint64_t> cleanup_old_events(std::uint64_t hours) override;

  // Of all clients, and whether it is due or not.
  Event oldest();

 private:
  using Rows = std::multimap<times::Instant, StoredTelemetryEvent>;

  // All with the mutex held.
  void insert(const StoredTelemetryEvent& event);
  Rows::iterator erase(Rows::iterator row);
  Rows::iterator oldest_due(const std::string& client_id);
  template <typename Condition>
  std::uint64_t erase_where(Rows::iterator end, const Condition& condition);

  // Each row has one entry in `by_id_`, and no two have the same id.
  std::mutex mutex_;
  Rows rows_;  // by their creation
  std::unordered_map<std::string, Rows::iterator> by_id_;
};

}  // namespace talvo_sdk::telemetry
