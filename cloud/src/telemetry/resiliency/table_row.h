// How an event lies in a table of the database. All retry tables have these columns:
//
//   id               a UUID
//   event_json       {"event":...,"tags":{...}}, scrambled (encryption/xor_encryption.h); "tags" may be absent
//   status           "Pending" or "RateLimited"
//   retry_count      the attempts that failed, but for a row that waits: see service/resiliency_manager.cpp
//   created_at       "2025-06-15T08:00:00.250+00:00". All times have this form, so their texts sort as they do.
//   last_attempt_at  a time or NULL
//   retry_after      likewise
//   client_id        whose row it is
//
// Other versions of the SDK read and write the same tables. So a new column has a default or may be NULL: older
// versions write rows without it, and rows that wait are lost when they can't get it.
#pragma once

#include <string>

#include "storage/sqlite_storage.h"
#include "telemetry/resiliency/resiliency_error.h"
#include "telemetry/resiliency/stored_event.h"
#include "utils/expected.h"

namespace talvo_sdk::telemetry {

// Creates the table and its index where they are missing.
Expected<void, storage::StorageError> create_retry_table(storage::SqliteStorage& database,
                                                         const std::string& table);

// Copies all rows. The columns may stand in another order, since one that is added to a table comes last.
Expected<void, storage::StorageError> copy_retry_rows(storage::SqliteStorage& database,
                                                      const std::string& from, const std::string& to);

std::string status_text(EventStatus status);
std::string time_text(times::Instant time);

// The cells of the event's row, with "event_json" not yet scrambled. Times that it hasn't are left out.
storage::Row to_serializable(const StoredTelemetryEvent& event);

// The other way, once "event_json" is unscrambled. The row has all the columns. Fails with a SerializationError.
Expected<StoredTelemetryEvent, ResiliencyError> from_serializable(const storage::Row& row);

}  // namespace talvo_sdk::telemetry
