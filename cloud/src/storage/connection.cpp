// SQLite's C interface in our terms.
#include "storage/connection.h"

#include <fmt/format.h>
#include <unistd.h>

#include <mutex>
#include <shared_mutex>
#include <utility>

#include "utils/text/unicode.h"

namespace talvo_sdk::storage {
namespace {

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

void Connection::Close::operator()(sqlite3* database) const {
  std::unique_lock<std::shared_mutex> lock;
  if (closing) lock = std::unique_lock(*closing);
  sqlite3_close_v2(database);
}

// Meanwhile others may close theirs.
int Connection::wait_for_lock(void* context, int looks) {
  auto& access = *static_cast<Access*>(context);
  access.lock = {};
  const bool look_again = access.patience.sleep(looks);
  access.lock = std::shared_lock(access.closing);
  return look_again;
}

// By now the connection has its lock on the file, for which SQLite itself puts off closing. So nobody has to wait for a
// disk that takes long to write, or hangs.
int Connection::note_commit(void* context) {
  auto& access = *static_cast<Access*>(context);
  access.patience.tell_that_something_was_written();
  access.lock = {};
  return 0;
}

Expected<Connection, SqliteError> Connection::open(const std::filesystem::path& path, std::stop_token stop) {
  sqlite3* opened = nullptr;
  const int code = sqlite3_open_v2(
      path.c_str(), &opened,
      SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_URI | SQLITE_OPEN_NOMUTEX, nullptr);
  // There is one even after a failure, and it knows the reason.
  Database database(opened, Close{nullptr});
  DatabaseUse& use = use_of(path);  // not before: a link may have led to no file
  database.get_deleter().closing = &use.closing;
  Connection connection(std::make_unique<Access>(use.closing, Patience(use, std::move(stop))),
                        std::move(database));
  if (code != SQLITE_OK) return Unexpected<SqliteError>(connection.last_error());
  sqlite3_extended_result_codes(opened, 1);
  sqlite3_busy_handler(opened, wait_for_lock, connection.access_.get());
  sqlite3_commit_hook(opened, note_commit, connection.access_.get());
  return connection;
}

bool Connection::has_moved() const {
  int moved = 0;
  sqlite3_file_control(database_.get(), "main", SQLITE_FCNTL_HAS_MOVED, &moved);
  return moved != 0;
}

// A damaged version number in the file's first bytes makes a format of it that SQLite reads at best, and never writes.
Expected<void, SqliteError> Connection::check() {
  const auto statement = prepare("SELECT name FROM sqlite_master LIMIT 1");
  if (!statement && is_locked(statement.error())) return {};
  if (!statement && statement.error().code != SQLITE_ERROR) return Unexpected<SqliteError>(statement.error());
  const bool only_reads = sqlite3_db_readonly(database_.get(), "main") == 1 &&
                          eaccess(sqlite3_db_filename(database_.get(), "main"), W_OK) == 0;
  if (statement && !only_reads) return {};
  return Unexpected<SqliteError>({.code = SQLITE_NOTADB, .message = "unsupported file format"});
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
  if (step(*statement) != SQLITE_DONE) return Unexpected<SqliteError>(last_error());
  return static_cast<std::size_t>(sqlite3_total_changes64(database_.get()) - changes_before);
}

Expected<std::vector<Row>, SqliteError> Connection::query(std::string_view sql,
                                                          const Parameters& parameters) {
  const auto statement = prepare(sql, parameters);
  if (!statement) return Unexpected<SqliteError>(statement.error());
  std::vector<Row> rows;
  int code;
  while ((code = step(*statement)) == SQLITE_ROW) rows.push_back(read_row(statement->get()));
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
  access_->lock = std::shared_lock(access_->closing);
  const int code = sqlite3_prepare_v2(database_.get(), sql.data(), static_cast<int>(sql.size()), &raw, &rest);
  access_->lock = {};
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

int Connection::step(const Statement& statement) const {
  access_->lock = std::shared_lock(access_->closing);
  const int code = sqlite3_step(statement.get());
  access_->lock = {};
  return code;
}

SqliteError Connection::last_error() const {
  return {.code = sqlite3_errcode(database_.get()) & 0xff,
          .message = sqlite3_errmsg(database_.get()),
          .system_error = sqlite3_system_errno(database_.get())};
}

}  // namespace talvo_sdk::storage
