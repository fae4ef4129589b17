// The statements, and what becomes of rows that can't be read.
#include "telemetry/resiliency/sqlite_store.h"

#include <fmt/format.h>

#include <utility>

#include "telemetry/resiliency/table_row.h"
#include "utils/log/log.h"

namespace talvo_sdk::telemetry {
namespace {

template <typename T>
using Result = ResiliencyStorage::Result<T>;
using Event = ResiliencyStorage::Event;
using Events = ResiliencyStorage::Events;
using Failure = Unexpected<ResiliencyError>;
using encryption::EncryptionError;

const logging::Logger log("talvo_sdk::telemetry::resiliency::sqlite_storage", "ResiliencyStorage");

constexpr std::string_view kDue =
    "client_id = ? AND (status = 'Pending' OR (status = 'RateLimited' AND "
    "(retry_after IS NULL OR retry_after = '' OR retry_after <= ? OR retry_after > ?)))";
constexpr std::string_view kOlder = "client_id = ? AND created_at < ?";

constexpr std::string_view kPendingFailure = "Failed to query pending events";
constexpr std::string_view kLostKey = "Event deleted - encrypted with lost key";

// For map_error: says what the database has refused.
auto refused(std::string_view what) {
  return [what](const storage::StorageError& error) {
    return ResiliencyError{ResiliencyError::StorageError, fmt::format("{}: {}", what, error.text())};
  };
}

ResiliencyError scrambler_failed(const EncryptionError& error) {
  return {ResiliencyError::EncryptionError, error.text()};
}

Event first_of(Events events) {
  return events.empty() ? Event() : std::move(events.front());
}

}  // namespace

Result<std::unique_ptr<ResiliencySqliteStorage>> ResiliencySqliteStorage::open(
    const std::filesystem::path& directory, std::string table, const tasks::Clock& clock,
    const std::stop_token& stop) {
  auto database =
      storage::SqliteStorage::open(directory, stop).map_error(refused("Failed to create SqliteStorage"));
  if (!database) return Failure(database.error());
  std::unique_ptr<ResiliencySqliteStorage> store(
      new ResiliencySqliteStorage(std::move(*database), std::move(table), clock));
  if (const auto loaded = store->load_key(); !loaded) return Failure(loaded.error());
  return store;
}

ResiliencySqliteStorage::ResiliencySqliteStorage(std::shared_ptr<storage::SqliteStorage> database,
                                                 std::string table, const tasks::Clock& clock)
    : ResiliencyStorage(clock),
      database_(std::move(database)),
      table_(std::move(table)),
      scrambler_(database_) {}

Result<void> ResiliencySqliteStorage::ensure_table_exists() {
  return create_retry_table(*database_, table_).map_error(refused("Failed to create table"));
}

// Called before each row is written or chosen. The file may have been replaced since the last one, and with a key
// that the new file doesn't hold, no row could be read after a restart.
Result<void> ResiliencySqliteStorage::load_key() {
  return scrambler_.generate_key().map_error(scrambler_failed);
}

// ---- What delivery needs

Result<void> ResiliencySqliteStorage::store_event(const StoredTelemetryEvent& event) {
  if (auto loaded = load_key(); !loaded) return loaded;
  storage::Row row = to_serializable(event);
  auto scrambled = scrambler_.encrypt_with_key(row["event_json"]);
  if (!scrambled) return Failure(scrambler_failed(scrambled.error()));
  row["event_json"] = std::move(*scrambled);

  auto inserted = database_->insert(table_, row);
  if (!inserted && inserted.error().is_lack_of_table()) {
    if (auto created = ensure_table_exists(); !created) return created;
    inserted = database_->insert(table_, row);
  }
  if (!inserted) return Failure(refused("Failed to store event")(inserted.error()));
  return {};
}

Result<Event> ResiliencySqliteStorage::get_next_event_for_processing(const std::string& client_id) {
  while (true) {
    const auto rows = ensure_table_exists().and_then([&] { return load_key(); }).and_then([&] {
      return select_oldest_due(client_id);
    });
    if (!rows) return Failure(rows.error());
    if (rows->empty()) return Event();

    auto event = decode(rows->front());
    if (event) {
      event->last_attempt_at = now();
      return std::move(*event);
    }
    const ResiliencyError& error = event.error();
    if (error.kind == ResiliencyError::EncryptionError) return Failure(error);
    if (error.kind == ResiliencyError::DecryptionError) {
      log.warn("Deleting event with serialization error: {}", error.text());
    } else {
      log.warn("Deleting event with deserialization error: {}", error.text());
    }
    if (const auto deleted = delete_unreadable(rows->front()); !deleted) return Failure(deleted.error());
  }
}

Result<void> ResiliencySqliteStorage::update_event_status(const StoredTelemetryEvent& event) {
  const auto text = [](const std::optional<times::Instant>& time) { return time ? time_text(*time) : ""; };
  const std::string statement = fmt::format(
      "UPDATE {} SET status = ?, retry_count = ?, last_attempt_at = NULLIF(?, ''), "
      "retry_after = NULLIF(?, '') WHERE id = ?",
      table_);
  return change_row(event.id, [&] {
    return database_
        ->execute_with_recovery(statement, {status_text(event.status), std::to_string(event.retry_count),
                                            text(event.last_attempt_at), text(event.retry_after), event.id})
        .map_error(refused("Failed to update event"));
  });
}

Result<void> ResiliencySqliteStorage::delete_event(const std::string& id) {
  return change_row(id, [&] { return delete_rows("id = ?", {id}, "Failed to delete event"); });
}

Result<void> ResiliencySqliteStorage::try_delete_event(const std::string& id) {
  return change_row(id, [&] {
    return database_->try_remove(table_, "id = ?", {id}).map_error(refused("Failed to delete event"));
  });
}

Result<std::uint64_t> ResiliencySqliteStorage::delete_expired_events(const std::string& client_id,
                                                                     std::chrono::seconds max_age) {
  return cut_off(max_age).and_then([&](times::Instant time) {
    return delete_rows(kOlder, {client_id, time_text(time)}, "Failed to delete expired events");
  });
}

// ---- Looking at what waits

Result<Event> ResiliencySqliteStorage::get_next_pending_event(const std::string& client_id) {
  return select_oldest_due(client_id)
      .and_then([&](const Rows& rows) { return decode_readable(rows, "in get_next_pending_event"); })
      .map(first_of);
}

Result<Events> ResiliencySqliteStorage::get_pending_events(const std::string& client_id) {
  return select_rows(
             "client_id = ? AND (status = 'Pending' OR (status = 'RateLimited' AND "
             "(retry_after IS NULL OR retry_after <= ? OR retry_after > ?))) ORDER BY created_at, rowid",
             due_now(client_id), kPendingFailure)
      .and_then([&](const Rows& rows) { return decode_readable(rows, "that was deleted"); });
}

Result<bool> ResiliencySqliteStorage::has_pending_events(const std::string& client_id) {
  return select_rows("client_id = ? AND status = 'Pending' LIMIT 1", {client_id}, kPendingFailure)
      .map([](const Rows& rows) { return !rows.empty(); });
}

Result<std::uint64_t> ResiliencySqliteStorage::count_pending_events(const std::string& client_id) {
  return database_->select(table_, {"id"}, kDue, due_now(client_id))
      .map_error(refused(kPendingFailure))
      .map([](const Rows& rows) { return rows.size(); });
}

Result<Events> ResiliencySqliteStorage::get_expired_events(const std::string& client_id,
                                                           std::chrono::seconds max_age) {
  return cut_off(max_age)
      .and_then([&](times::Instant time) {
        return select_rows(kOlder, {client_id, time_text(time)}, "Failed to query expired events");
      })
      .and_then([&](const Rows& rows) { return decode_readable(rows, "in get_expired_events"); });
}

Result<Event> ResiliencySqliteStorage::get_event_by_id(const std::string& id) {
  return select_rows("id = ?", {id}, "Failed to query event by ID")
      .and_then([&](const Rows& rows) { return decode_readable(rows, "in get_event_by_id"); })
      .map(first_of);
}

Result<std::uint64_t> ResiliencySqliteStorage::cleanup_old_events(std::uint64_t hours) {
  return cut_off_in_hours(hours).and_then([&](times::Instant time) {
    return delete_rows("created_at < ? AND (status = 'Succeeded' OR status = 'Failed')", {time_text(time)},
                       "Failed to cleanup old events");
  });
}

// ---- Rows

// The database gives numbers only when they are cast to texts.
Result<ResiliencySqliteStorage::Rows> ResiliencySqliteStorage::select_rows(
    std::string_view condition, const storage::Parameters& parameters, std::string_view failure) {
  return database_
      ->select(table_,
               {"CAST(rowid AS TEXT) AS place", "id", "event_json", "status",
                "CAST(retry_count AS TEXT) AS retry_count", "created_at", "last_attempt_at", "retry_after",
                "client_id"},
               condition, parameters)
      .map_error(refused(failure));
}

Result<ResiliencySqliteStorage::Rows> ResiliencySqliteStorage::select_oldest_due(
    const std::string& client_id) {
  return select_rows(fmt::format("{} ORDER BY created_at, rowid LIMIT 1", kDue), due_now(client_id),
                     kPendingFailure);
}

// For the conditions on rows that are due.
storage::Parameters ResiliencySqliteStorage::due_now(const std::string& client_id) const {
  const times::Instant time = now();
  return {client_id, time_text(time), time_text(latest_retry(time))};
}

Result<std::uint64_t> ResiliencySqliteStorage::delete_rows(std::string_view condition,
                                                           const storage::Parameters& parameters,
                                                           std::string_view failure) {
  return database_->remove(table_, condition, parameters).map_error(refused(failure));
}

// A row whose id doesn't match its entry in the index, after damage to either, is read but not found again. It would
// be posted in every pass.
Result<void> ResiliencySqliteStorage::change_row(const std::string& id,
                                                 const std::function<Result<std::uint64_t>()>& change) {
  auto changed = change();
  if (changed && *changed == 0) {
    changed = database_->reindex(table_).map_error(refused("Failed to mend the index")).and_then(change);
  }
  if (!changed) return Failure(changed.error());
  if (*changed == 0) return Failure({ResiliencyError::EventNotFound, id});
  return {};
}

// The row is found by its place, since its id may be what is broken.
Result<void> ResiliencySqliteStorage::delete_unreadable(const storage::Row& row) {
  const auto deleted = delete_rows("rowid = ?", {row.at("place")}, "Failed to delete event");
  if (!deleted) return Failure(deleted.error());
  if (*deleted == 0) return Failure({ResiliencyError::StorageError, "Failed to delete event: its row stays"});
  return {};
}

// An EncryptionError is the database's fault. Any other is the row's, and no later try will read it.
Result<StoredTelemetryEvent> ResiliencySqliteStorage::decode(storage::Row row) {
  auto plain = scrambler_.decrypt_with_key(row["event_json"]);
  if (plain) {
    row["event_json"] = std::move(*plain);
    return from_serializable(row);
  }
  const EncryptionError& error = plain.error();
  if (error.kind == EncryptionError::Kind::KeyStorageError) return Failure(scrambler_failed(error));
  if (error.kind != EncryptionError::Kind::DataCorrupted) {
    return Failure({ResiliencyError::DecryptionError, error.text()});
  }
  log.warn("Deleting event corrupted by lost key: {}", row["id"]);
  return Failure({ResiliencyError::DecryptionError, std::string(kLostKey)});
}

// `skipping` ends the log line about a row whose key is lost.
Result<Events> ResiliencySqliteStorage::decode_readable(const Rows& rows, std::string_view skipping) {
  Events events;
  for (const storage::Row& row : rows) {
    auto event = decode(row);
    if (event) {
      events.push_back(std::move(*event));
    } else if (event.error().kind == ResiliencyError::SerializationError) {
      log.warn("Skipping event with deserialization error: {}", event.error().text());
    } else if (event.error().detail == kLostKey) {
      (void)delete_unreadable(row);  // should it stay, delivery deletes it when its turn comes
      log.debug("Skipping corrupted event {}", skipping);
    } else {
      return Failure(event.error());
    }
  }
  return events;
}

}  // namespace talvo_sdk::telemetry
