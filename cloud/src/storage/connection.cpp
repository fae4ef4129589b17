// SQLite's C interface in our terms.
#include "storage/connection.h"

#include <fmt/format.h>

#include <chrono>
#include <thread>
#include <utility>

#include "utils/text/unicode.h"

namespace talvo_sdk::storage {
namespace {

// How long a statement waits while another connection holds the database, and how often it looks again.
// SQLite's own waiting looks every tenth of a second in the end, and so finds no gap between busy writers.
constexpr std::chrono::milliseconds kBusyTimeout{5000};
constexpr std::chrono::milliseconds kBusyStep{5};

int wait_for_lock(void* stop, int waited_steps) {
  if (static_cast<const std::stop_token*>(stop)->stop_requested()) return 0;
  std::this_thread::sleep_for(kBusyStep);
  return waited_steps < kBusyTimeout / kBusyStep;
}

bool is_locked(const SqliteError& error) {
  return error.code == SQLITE_BUSY || error.code == SQLITE_LOCKED;
}

std::string read_text(sqlite3_stmt* statement, int column) {
  if (sqlite3_column_type(statement, column) != SQLITE_TEXT) return {};
  const auto* bytes = reinterpret_cast<const char*>(sqlite3_column_text(statement, column));
  std::string text(bytes, static_cast<std::size_t>(sqlite3_column_bytes(statement, column)));
  return text::to_valid_utf8(text) == text ? text : std::string();
}

Row read_row(sqlite3_stmt* statement) {
  Row row;
  for (int column = 0; column < sqlite3_column_count(statement); ++column) {
    row[sqlite3_column_name(statement, column)] = read_text(statement, column);
  }
  return row;
}

}  // namespace

Expected<Connection, SqliteError> Connection::open(const std::filesystem::path& path, std::stop_token stop) {
  sqlite3* database = nullptr;
  const int code = sqlite3_open_v2(
      path.c_str(), &database,
      SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX, nullptr);
  Connection connection(database);  // there is one even after a failure, and it knows the reason
  if (code != SQLITE_OK) return Unexpected<SqliteError>(connection.last_error());
  sqlite3_extended_result_codes(database, 1);
  connection.stop_ = std::make_unique<std::stop_token>(std::move(stop));
  sqlite3_busy_handler(database, wait_for_lock, connection.stop_.get());
  return connection;
}

bool Connection::has_moved() const {
  int moved = 0;
  sqlite3_file_control(database_.get(), "main", SQLITE_FCNTL_HAS_MOVED, &moved);
  return moved != 0;
}

Expected<void, SqliteError> Connection::check() {
  const auto statement = prepare("SELECT name FROM sqlite_master LIMIT 1");
  if (statement || is_locked(statement.error())) return {};
  return Unexpected<SqliteError>(statement.error());
}

Expected<void, SqliteError> Connection::check_all() {
  const auto findings = query("PRAGMA integrity_check(1)", {});
  if (!findings && is_locked(findings.error())) return {};
  if (!findings) return Unexpected<SqliteError>(findings.error());
  const std::string& first = findings->front().at("integrity_check");
  if (first == "ok") return {};
  return Unexpected<SqliteError>({.code = SQLITE_CORRUPT, .message = first});
}

Expected<std::size_t, SqliteError> Connection::execute(std::string_view sql, const Parameters& parameters) {
  const auto statement = prepare(sql, parameters);
  if (!statement) return Unexpected<SqliteError>(statement.error());
  // Refused before it runs: a statement that changes rows and returns them would have changed them already.
  if (sqlite3_column_count(statement->get()) > 0) {
    return Unexpected<SqliteError>({.message = "the statement returns rows"});
  }
  const auto changes_before = sqlite3_total_changes64(database_.get());
  if (sqlite3_step(statement->get()) != SQLITE_DONE) return Unexpected<SqliteError>(last_error());
  return static_cast<std::size_t>(sqlite3_total_changes64(database_.get()) - changes_before);
}

Expected<std::vector<Row>, SqliteError> Connection::query(std::string_view sql,
                                                          const Parameters& parameters) {
  const auto statement = prepare(sql, parameters);
  if (!statement) return Unexpected<SqliteError>(statement.error());
  std::vector<Row> rows;
  int code;
  while ((code = sqlite3_step(statement->get())) == SQLITE_ROW) rows.push_back(read_row(statement->get()));
  if (code != SQLITE_DONE) return Unexpected<SqliteError>(last_error());
  return rows;
}

std::int64_t Connection::last_insert_id() const {
  return sqlite3_last_insert_rowid(database_.get());
}

bool Connection::in_transaction() const {
  return sqlite3_get_autocommit(database_.get()) == 0;
}

Expected<Connection::Statement, SqliteError> Connection::prepare(std::string_view sql) {
  sqlite3_stmt* raw = nullptr;
  const char* rest = nullptr;
  const int code = sqlite3_prepare_v2(database_.get(), sql.data(), static_cast<int>(sql.size()), &raw, &rest);
  Statement statement(raw);
  if (code != SQLITE_OK) return Unexpected<SqliteError>(last_error());
  const auto end = static_cast<std::size_t>(rest - sql.data());
  if (!statement || sql.find_first_not_of("; \t\r\n", end) != sql.npos) {
    return Unexpected<SqliteError>({.message = "the text is not one statement"});
  }
  return statement;
}

Expected<Connection::Statement, SqliteError> Connection::prepare(std::string_view sql,
                                                                 const Parameters& parameters) {
  auto statement = prepare(sql);
  if (!statement) return statement;
  const int wanted = sqlite3_bind_parameter_count(statement->get());
  if (static_cast<std::size_t>(wanted) != parameters.size()) {
    return Unexpected<SqliteError>(
        {.message = fmt::format("the statement takes {} parameters, not {}", wanted, parameters.size())});
  }
  int position = 0;
  for (const std::string& text : parameters) {
    const int code = sqlite3_bind_text64(statement->get(), ++position, text.data(), text.size(),
                                         SQLITE_STATIC, SQLITE_UTF8);
    if (code != SQLITE_OK) return Unexpected<SqliteError>(last_error());
  }
  return statement;
}

SqliteError Connection::last_error() const {
  return {.code = sqlite3_errcode(database_.get()) & 0xff,
          .message = sqlite3_errmsg(database_.get()),
          .system_error = sqlite3_system_errno(database_.get())};
}

}  // namespace talvo_sdk::storage
