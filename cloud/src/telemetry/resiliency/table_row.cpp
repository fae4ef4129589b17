// From an event to the texts of its row, and back.
#include "telemetry/resiliency/table_row.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <system_error>
#include <utility>
#include <vector>

#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

std::vector<storage::Column> retry_columns() {
  return {{"id", "TEXT PRIMARY KEY"},      {"event_json", "TEXT NOT NULL"},
          {"status", "TEXT NOT NULL"},     {"retry_count", "INTEGER NOT NULL DEFAULT 0"},
          {"created_at", "TEXT NOT NULL"}, {"last_attempt_at", "TEXT"},
          {"retry_after", "TEXT"},         {"client_id", "TEXT NOT NULL"}};
}

// Each step of the reading fills a part of the event, or says what is wrong with the row.
using Step = Expected<void, std::string>;
using Fault = Unexpected<std::string>;

struct EventJsonPayload {
  TelemetryEvent event;
  std::optional<Tags> tags;

  void fields(json::Fields& f) {
    f.required("event", event);
    f.array_may_end_here();
    f.optional("tags", tags).leave_out_empty();
  }
};

Step read_retry_count(const std::string& text, std::uint32_t& count) {
  if (text.empty()) return {};
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data() + (text.starts_with('+') ? 1 : 0), end, count);
  if (error == std::errc() && rest == end) return {};
  return Fault(fmt::format("Failed to parse retry_count '{}': not a number of 32 bits", text));
}

// The id keeps its spelling, by which its row is found again.
Step read_id(const std::string& text, std::string& id) {
  id = text;
  std::string digits = text;
  std::erase(digits, '-');
  const auto is_digit = [](unsigned char character) { return std::isxdigit(character) != 0; };
  if (digits.size() == 32 && std::ranges::all_of(digits, is_digit)) return {};
  return Fault("Failed to parse event ID: not a UUID");
}

// Rows from before there were tags hold the bare event.
Step read_payload(const std::string& text, StoredTelemetryEvent& row) {
  if (auto payload = json::read<EventJsonPayload>(text)) {
    row.event = std::move(payload->event);
    row.tags = std::move(payload->tags);
    return {};
  }
  auto event = json::read<TelemetryEvent>(text);
  if (!event) return Fault("Failed to deserialize telemetry event: " + event.error().text);
  row.event = std::move(*event);
  return {};
}

Step read_status(const std::string& text, EventStatus& status) {
  const json::EnumNames names = json_names(status);
  const auto name = std::ranges::find(names, text, &json::EnumName::text);
  if (name == names.end()) return Fault("Unknown event status: " + text);
  status = static_cast<EventStatus>(name->value);
  return {};
}

Step read_time(const storage::Row& row, const std::string& column, times::Instant& time) {
  const auto parsed = times::parse(row.at(column));
  if (!parsed) return Fault(fmt::format("Failed to parse {}: {}", column, parsed.error()));
  time = *parsed;
  return {};
}

Step read_time(const storage::Row& row, const std::string& column, std::optional<times::Instant>& time) {
  if (row.at(column).empty() || row.at(column) == "NULL") return {};
  return read_time(row, column, time.emplace());
}

}  // namespace

// Without the index the choice of the next row would read them all.
Expected<void, storage::StorageError> create_retry_table(storage::SqliteStorage& database,
                                                         const std::string& table) {
  return database.create_table(table, retry_columns(),
                               fmt::format("{0}_by_age ON {0} (client_id, created_at)", table));
}

Expected<void, storage::StorageError> copy_retry_rows(storage::SqliteStorage& database,
                                                      const std::string& from, const std::string& to) {
  std::vector<std::string> names;
  for (const storage::Column& column : retry_columns()) names.push_back(column.name);
  return database.execute_raw(
      fmt::format("INSERT INTO {0} ({2}) SELECT {2} FROM {1}", to, from, fmt::join(names, ", ")));
}

std::string status_text(EventStatus status) {
  return std::string(json::enum_name(static_cast<int>(status), json_names(status)).text);
}

std::string time_text(times::Instant time) {
  return times::to_text(time, {.numeric_zero = true});
}

storage::Row to_serializable(const StoredTelemetryEvent& event) {
  storage::Row row = {{"id", event.id},
                      {"event_json", json::write(EventJsonPayload{event.event, event.tags})},
                      {"status", status_text(event.status)},
                      {"retry_count", std::to_string(event.retry_count)},
                      {"created_at", time_text(event.created_at)},
                      {"client_id", event.client_id}};
  if (event.last_attempt_at) row["last_attempt_at"] = time_text(*event.last_attempt_at);
  if (event.retry_after) row["retry_after"] = time_text(*event.retry_after);
  return row;
}

Expected<StoredTelemetryEvent, ResiliencyError> from_serializable(const storage::Row& row) {
  StoredTelemetryEvent event{.client_id = row.at("client_id")};
  for (const Step& step :
       {read_retry_count(row.at("retry_count"), event.retry_count), read_id(row.at("id"), event.id),
        read_payload(row.at("event_json"), event), read_status(row.at("status"), event.status),
        read_time(row, "created_at", event.created_at),
        read_time(row, "last_attempt_at", event.last_attempt_at),
        read_time(row, "retry_after", event.retry_after)}) {
    if (!step) return Unexpected<ResiliencyError>({ResiliencyError::SerializationError, step.error()});
  }
  return event;
}

}  // namespace talvo_sdk::telemetry
