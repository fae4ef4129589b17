// The events of one telemetry service while they wait: in a table of the database, or in memory while that can't be
// had, because another program keeps it locked, say, or the disk is full.
//
// What lies in memory is delivered from there, and moves to the table when that takes it. A table is opened by the
// worker's `write_down`, so that no producer waits for it.
//
// `write_down` and the passes are for one thread at a time. Any thread may do the rest.
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "telemetry/resiliency/memory_storage.h"
#include "telemetry/service/delivery.h"
#include "telemetry/service/resiliency_manager.h"

namespace talvo_sdk::telemetry {

class EventStore {
 public:
  using Result = ResiliencyManager::Result;

  struct Table {
    std::filesystem::path directory;
    std::string name;
  };

  // Touches no disk. Without a table all stays in memory.
  EventStore(Delivery& delivery, std::optional<Table> table, ResiliencyManager::Settings settings,
             std::shared_ptr<const TelemetrySender> sender);
  // Writes down what is in memory. What the table doesn't take now is lost.
  ~EventStore();

  // Events go into this table from now on. After a failure they go where they went before.
  Result open(Table table);

  // Fails only when the memory is full, too.
  Result store(const StoredTelemetryEvent& event);

  // Opens the table, if need be, and moves the events in memory there. For a while after a failure it does nothing.
  void write_down();

  // A pass over the memory and one over the table, see resiliency_manager.h.
  Expected<bool, ResiliencyError> process_pending_events(const PassStop& stop);

  void forget_what_is_in_memory() { in_memory_.shutdown(); }

  void set_http_client(std::shared_ptr<const TelemetrySender> sender);
  void set_client_id(std::string client_id);

 private:
  bool move_to_table();
  bool ensure_open();
  std::shared_ptr<ResiliencyManager> on_disk() const;

  Delivery& delivery_;
  tasks::Clock::Time next_try_;  // to write down

  // Held until a row is written, so that none goes into a table that has just been replaced.
  mutable std::mutex mutex_;
  std::optional<Table> table_;
  ResiliencyManager::Settings settings_;
  std::shared_ptr<const TelemetrySender> sender_;
  std::shared_ptr<ResiliencyManager> on_disk_;  // none until the table is open

  ResiliencyManager in_memory_;
  MemoryStorage& memory_;  // its storage
};

}  // namespace talvo_sdk::telemetry
