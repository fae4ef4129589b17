// The retry store that survives the process: a table of the SDK's database, laid out as table_row.h tells.
//
// It heals with the database. After the file was replaced, or the table dropped by another SDK, the next event
// is stored as usual. A row that can't be read any more is deleted when its turn comes.
//
// Unlike the store in memory it refuses an id that it holds already, and an update writes only the status, the
// count and the times of the last and the next attempt. `has_pending_events` sees only rows that are Pending.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <stop_token>
#include <string_view>

#include "encryption/xor_encryption.h"
#include "storage/sqlite_storage.h"
#include "telemetry/resiliency/resiliency_storage.h"

namespace talvo_sdk::telemetry {

class ResiliencySqliteStorage final : public ResiliencyStorage {
 public:
  // The table is made by `initialize`. Once the token has fired, no statement waits for a lock.
  static Result<std::unique_ptr<ResiliencySqliteStorage>> open(const std::filesystem::path& directory,
                                                               std::string table, const tasks::Clock& clock,
                                                               const std::stop_token& stop = {});

  Result<void> initialize() override { return ensure_table_exists(); }
  Result<void> close() override { return {}; }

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

 private:
  using Rows = std::vector<storage::Row>;

  ResiliencySqliteStorage(std::shared_ptr<storage::SqliteStorage> database, std::string table,
                          const tasks::Clock& clock);

  Result<void> ensure_table_exists();
  Result<void> load_key();
  Result<Rows> select_rows(std::string_view condition, const storage::Parameters& parameters,
                           std::string_view failure);
  Result<Rows> select_oldest_due(const std::string& client_id);
  storage::Parameters due_now(const std::string& client_id) const;
  Result<std::uint64_t> delete_rows(std::string_view condition, const storage::Parameters& parameters,
                                    std::string_view failure);
  Result<void> change_row(const std::string& id, const std::function<Result<std::uint64_t>()>& change);
  Result<void> delete_unreadable(const storage::Row& row);
  Result<StoredTelemetryEvent> decode(storage::Row row);
  Result<Events> decode_readable(const Rows& rows, std::string_view skipping);

  const std::shared_ptr<storage::SqliteStorage> database_;
  const std::string table_;
  encryption::XorEncryption scrambler_;
};

}  // namespace talvo_sdk::telemetry
