// Statements, and what becomes of them when the file is gone.
#include "storage/sqlite_storage.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <system_error>
#include <utility>

#include "directory/directory.h"
#include "storage/log.h"

namespace talvo_sdk::storage {
namespace {

namespace fs = std::filesystem;

Unexpected<SqliteError> moved() {
  return Unexpected<SqliteError>(
      {.code = SQLITE_READONLY, .message = "the file has been deleted or replaced"});
}

// Whether a new connection may help.
bool is_lost(const SqliteError& error) {
  return error.code == SQLITE_READONLY || error.code == SQLITE_NOTADB || error.code == SQLITE_CORRUPT;
}

StorageError database_error(SqliteError error) {
  return {StorageError::Kind::DatabaseError, std::move(error.message)};
}

// All of them or none, also inside a transaction. Each transaction waits several times for the disk.
Expected<void, SqliteError> execute_together(Connection& connection,
                                             const std::vector<std::string>& statements) {
  auto done = connection.execute("SAVEPOINT together", {});
  for (const std::string& statement : statements) {
    if (done) done = connection.execute(statement, {});
  }
  if (done) done = connection.execute("RELEASE together", {});
  if (done) return {};
  (void)connection.execute("ROLLBACK TO together", {});  // SQLite may have rolled back already
  (void)connection.execute("RELEASE together", {});
  return Unexpected<SqliteError>(std::move(done.error()));
}

Parameters values_of(const Row& row) {
  Parameters values;
  for (const auto& [column, value] : row) values.push_back(value);
  return values;
}

// "a = ?, b = ?" from "{} = ?"
std::string join_columns(const Row& row, fmt::format_string<const std::string&> form) {
  std::vector<std::string> columns;
  for (const auto& [column, value] : row) columns.push_back(fmt::format(form, column));
  return fmt::format("{}", fmt::join(columns, ", "));
}

// Whether there is such a table without one of the columns.
bool lacks_a_column(Connection& connection, std::string_view table, const std::vector<Column>& columns) {
  std::vector<std::string_view> names;
  for (const Column& column : columns) names.push_back(column.name);
  const auto rows =
      connection.query(fmt::format("SELECT {} FROM {} LIMIT 0", fmt::join(names, ", "), table), {});
  return !rows && rows.error().message.starts_with("no such column");
}

// Gives the table the columns that it lacks. It is dropped when its rows can't take them, and also when it has none:
// SQLite would then add any column, even beside one that damage has renamed, and which refuses all new rows.
Expected<void, SqliteError> add_columns(Connection& connection, std::string_view table,
                                        const std::vector<Column>& columns) {
  std::vector<std::string> additions;
  for (const Column& column : columns) {
    if (!lacks_a_column(connection, table, {column})) continue;
    additions.push_back(fmt::format("ALTER TABLE {} ADD {} {}", table, column.name, column.definition));
  }
  if (additions.empty()) return {};
  const auto rows = connection.query(fmt::format("SELECT rowid FROM {} LIMIT 1", table), {});
  if (!rows) return Unexpected<SqliteError>(rows.error());
  if (!rows->empty()) {
    auto added = execute_together(connection, additions);
    if (added || added.error().code != SQLITE_ERROR) return added;  // a full disk, say, passes
  }
  log.warn("The table {} lacks a column, will drop and recreate it", table);
  return execute_together(connection, {fmt::format("DROP TABLE {}", table)});
}

// No other process writes between the steps. Without the lock from the start, two that do the same would each drop
// what the other has made.
Expected<void, SqliteError> with_write_lock(Connection& connection,
                                            const std::function<Expected<void, SqliteError>()>& steps) {
  if (connection.in_transaction()) return steps();
  if (auto begun = connection.execute("BEGIN IMMEDIATE", {}); !begun) {
    return Unexpected<SqliteError>(std::move(begun.error()));
  }
  auto done = steps().and_then([&] { return connection.execute("COMMIT", {}).map([](std::size_t) {}); });
  if (!done) (void)connection.execute("ROLLBACK", {});  // SQLite may have rolled back already
  return done;
}

}  // namespace

SqliteStorage::SqliteStorage(fs::path path, std::stop_token stop, Connection connection)
    : path_(std::move(path)), stop_(std::move(stop)), connection_(std::move(connection)) {}

Expected<std::unique_ptr<SqliteStorage>, StorageError> SqliteStorage::open(const fs::path& config_dir,
                                                                           const std::stop_token& stop) {
  std::error_code error;
  if (!fs::exists(config_dir, error)) error = talvo::platform::MakeDirectories(config_dir);
  if (error) {
    return Unexpected<StorageError>(
        {StorageError::Kind::InitializationError, "Failed to create config directory: " + error.message()});
  }
  fs::path path = config_dir / "talvo.db";
  auto connection = open_database(path, stop);
  if (!connection) return Unexpected<StorageError>(std::move(connection.error()));
  return std::unique_ptr<SqliteStorage>(new SqliteStorage(std::move(path), stop, std::move(*connection)));
}

template <typename Result>
Expected<Result, StorageError> SqliteStorage::run(const Operation<Result>& operation) {
  const std::lock_guard lock(mutex_);
  const bool in_transaction = connection_.in_transaction();
  auto result = connection_.has_moved() ? moved() : operation(connection_);
  if (!result && result.error().code == SQLITE_CORRUPT && !in_transaction &&
      connection_.execute("REINDEX", {})) {
    result = operation(connection_);  // no row is lost when only an index was damaged
  }
  if (result || !is_lost(result.error())) return std::move(result).map_error(database_error);

  log.warn("Readonly database error detected, attempting recovery: {}", result.error().message);
  // The damage may lie where opening the file doesn't look.
  const Check check = result.error().code == SQLITE_CORRUPT ? &Connection::check_all : &Connection::check;
  if (auto opened = reconnect(check); !opened) return Unexpected<StorageError>(std::move(opened.error()));
  if (!in_transaction) {
    result = operation(connection_);
    if (!result) log.error("Operation failed even after connection recovery: {}", result.error().message);
  }
  return std::move(result).map_error(database_error);
}

// The new connection takes over only with all tables; until then every statement tries again.
Expected<void, StorageError> SqliteStorage::reconnect(Check check) {
  auto connection = open_database(path_, stop_, check);
  if (!connection) {
    log.error("Failed to recreate connection during recovery: InitializationError({:?})",
              connection.error().detail);
    return Unexpected<StorageError>(std::move(connection.error()));
  }
  for (const auto& [table, statements] : tables_) {
    if (auto created = execute_together(*connection, statements); !created) {
      log.error("Failed to recreate tables during recovery: {}", created.error().message);
      return Unexpected<StorageError>(database_error(std::move(created.error())));
    }
  }
  connection_ = std::move(*connection);
  log.info("Connection recreated successfully");
  return {};
}

Expected<void, StorageError> SqliteStorage::create_table(std::string_view table,
                                                         const std::vector<Column>& columns,
                                                         std::string_view index) {
  std::vector<std::string> definitions;
  for (const Column& column : columns) definitions.push_back(column.name + " " + column.definition);
  Statements create{fmt::format("CREATE TABLE IF NOT EXISTS {} ({})", table, fmt::join(definitions, ", "))};
  if (!index.empty()) create.push_back(fmt::format("CREATE INDEX IF NOT EXISTS {}", index));

  return run<void>([&](Connection& connection) {
    Expected<void, SqliteError> complete;
    if (lacks_a_column(connection, table, columns)) {
      complete = with_write_lock(connection, [&] { return add_columns(connection, table, columns); });
    }
    return complete.and_then([&] { return execute_together(connection, create); }).map([&] {
      tables_[std::string(table)] = create;
    });
  });
}

Expected<void, StorageError> SqliteStorage::drop_table(std::string_view table) {
  return run<void>([&](Connection& connection) {
    return connection.execute(fmt::format("DROP TABLE IF EXISTS {}", table), {}).map([&](std::size_t) {
      tables_.erase(std::string(table));
    });
  });
}

Expected<bool, StorageError> SqliteStorage::table_exists(const std::string& table) {
  return query_raw("SELECT name FROM sqlite_master WHERE type = 'table' AND name = ?", {table})
      .map([](const std::vector<Row>& rows) { return !rows.empty(); });
}

Expected<std::int64_t, StorageError> SqliteStorage::insert(std::string_view table, const Row& values) {
  if (values.empty()) {
    return Unexpected<StorageError>({StorageError::Kind::InvalidQuery, "No data provided for insert"});
  }
  const std::string sql = fmt::format("INSERT INTO {} ({}) VALUES ({})", table, join_columns(values, "{}"),
                                      join_columns(values, "?"));
  return run<std::int64_t>([&](Connection& connection) {
    return connection.execute(sql, values_of(values)).map([&](std::size_t) {
      return connection.last_insert_id();
    });
  });
}

Expected<std::size_t, StorageError> SqliteStorage::update(std::string_view table, const Row& values,
                                                          std::string_view condition,
                                                          const Parameters& parameters) {
  if (values.empty()) {
    return Unexpected<StorageError>({StorageError::Kind::InvalidQuery, "No data provided for update"});
  }
  Parameters all = values_of(values);
  all.insert(all.end(), parameters.begin(), parameters.end());
  return execute_with_recovery(
      fmt::format("UPDATE {} SET {} WHERE {}", table, join_columns(values, "{} = ?"), condition), all);
}

Expected<std::size_t, StorageError> SqliteStorage::remove(std::string_view table, std::string_view condition,
                                                          const Parameters& parameters) {
  return execute_with_recovery(fmt::format("DELETE FROM {} WHERE {}", table, condition), parameters);
}

// Before a page changes, the journal takes a copy of it, and that is where a full disk shows. A commit also changes the
// first page, and so does the trial.
Expected<std::size_t, StorageError> SqliteStorage::try_remove(std::string_view table,
                                                              std::string_view condition,
                                                              const Parameters& parameters) {
  const std::string sql = fmt::format("DELETE FROM {} WHERE {}", table, condition);
  return run<std::size_t>([&](Connection& connection) -> Expected<std::size_t, SqliteError> {
    if (auto begun = connection.execute("BEGIN", {}); !begun) return begun;
    auto removed = connection.execute(sql, parameters).and_then([&](std::size_t rows) {
      return connection.execute("PRAGMA user_version = 1", {}).map([rows](std::size_t) { return rows; });
    });
    (void)connection.execute("ROLLBACK", {});  // SQLite may have rolled back already
    return removed;
  });
}

Expected<std::vector<Row>, StorageError> SqliteStorage::select(std::string_view table,
                                                               const std::vector<std::string>& columns,
                                                               std::optional<std::string_view> condition,
                                                               const Parameters& parameters) {
  std::string sql = fmt::format("SELECT {} FROM {}",
                                columns.empty() ? "*" : fmt::format("{}", fmt::join(columns, ", ")), table);
  if (condition) sql.append(" WHERE ").append(*condition);
  return query_raw(sql, parameters);
}

Expected<void, StorageError> SqliteStorage::reindex(std::string_view table) {
  return execute_raw(fmt::format("REINDEX {}", table));
}

Expected<std::size_t, StorageError> SqliteStorage::execute_with_recovery(std::string_view sql,
                                                                         const Parameters& parameters) {
  return run<std::size_t>([&](Connection& connection) { return connection.execute(sql, parameters); });
}

Expected<void, StorageError> SqliteStorage::execute_raw(std::string_view sql, const Parameters& parameters) {
  return execute_with_recovery(sql, parameters).map([](std::size_t) {});
}

Expected<std::vector<Row>, StorageError> SqliteStorage::query_raw(std::string_view sql,
                                                                  const Parameters& parameters) {
  return run<std::vector<Row>>([&](Connection& connection) { return connection.query(sql, parameters); });
}

Expected<void, StorageError> SqliteStorage::begin_transaction() {
  return execute_raw("BEGIN TRANSACTION");
}

Expected<void, StorageError> SqliteStorage::commit_transaction() {
  return execute_raw("COMMIT");
}

Expected<void, StorageError> SqliteStorage::rollback_transaction() {
  return execute_raw("ROLLBACK");
}

std::string SqliteStorage::get_db_path() const {
  return path_.native();
}

bool SqliteStorage::health_check() {
  return run<void>([](Connection& connection) { return connection.check(); }).has_value();
}

}  // namespace talvo_sdk::storage
