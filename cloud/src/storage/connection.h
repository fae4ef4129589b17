// One open connection to an SQLite database. For one thread at a time.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <shared_mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "storage/patience.h"
#include "utils/expected.h"

namespace talvo_sdk::storage {

// SQL doesn't tell "Name" from "name", and rows come with the spelling of the table's definition.
struct ColumnOrder {
  bool operator()(const std::string& a, const std::string& b) const {
    return sqlite3_stricmp(a.c_str(), b.c_str()) < 0;
  }
};

// Values by column. What isn't a text in UTF-8 is read as the empty text, numbers included: select
// "CAST(count AS TEXT) AS count".
using Row = std::map<std::string, std::string, ColumnOrder>;

// The texts for a statement's placeholders, in their order.
using Parameters = std::vector<std::string>;

struct SqliteError {
  int code = SQLITE_ERROR;  // a primary code, such as SQLITE_BUSY
  std::string message;
  int system_error = 0;  // the errno behind a file that can't be opened
};

class Connection {
 public:
  // Creates a file that is missing. Once the token has fired, no statement waits for a lock.
  static Expected<Connection, SqliteError> open(const std::filesystem::path& path, std::stop_token stop);

  // Whether the file has been deleted or replaced by another. Then nothing more is to be done here: SQLite
  // would take the journal of the new file for its own.
  bool has_moved() const;

  // Whether the file is a database that can be used. One that others have locked is.
  Expected<void, SqliteError> check();
  // The same for every page of it, which takes longer.
  Expected<void, SqliteError> check_all();

  // Runs a statement that returns no rows and returns how many rows it has changed.
  Expected<std::size_t, SqliteError> execute(std::string_view sql, const Parameters& parameters);
  Expected<std::vector<Row>, SqliteError> query(std::string_view sql, const Parameters& parameters);

  std::int64_t last_insert_id() const;
  bool in_transaction() const;

 private:
  // SQLite's callbacks know its address.
  struct Access {
    std::shared_mutex& closing;
    Patience patience;
    std::shared_lock<std::shared_mutex> lock = {};  // on `closing`
  };
  struct Close {
    std::shared_mutex* closing;  // null until the file is known
    void operator()(sqlite3* database) const;
  };
  using Database = std::unique_ptr<sqlite3, Close>;
  struct Finalize {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
  };
  using Statement = std::unique_ptr<sqlite3_stmt, Finalize>;

  Connection(std::unique_ptr<Access> access, Database database)
      : access_(std::move(access)), database_(std::move(database)) {}

  static int wait_for_lock(void* access, int looks);
  static int note_commit(void* access);

  Expected<Statement, SqliteError> prepare(std::string_view sql);
  Expected<Statement, SqliteError> prepare(std::string_view sql, const Parameters& parameters);
  int step(const Statement& statement) const;
  SqliteError last_error() const;

  std::unique_ptr<Access> access_;
  Database database_;
};

}  // namespace talvo_sdk::storage
