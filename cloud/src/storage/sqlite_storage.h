// The SDK's database: the file "talvo.db" in the storage folder.
//
//   auto storage = SqliteStorage::open(config_dir);
//   if (!storage) return storage.error().text();
//   (*storage)->write("language", "de");
//
//   (*storage)->create_table("events", {{"id", "TEXT PRIMARY KEY"}, {"body", "TEXT NOT NULL"}});
//   (*storage)->insert("events", {{"id", id}, {"body", body}});
//   (*storage)->remove("events", "id = ?", {id});
//
// Every value is bound as a text. Names of tables and columns, definitions and conditions become part of the
// statement as they are: they are the code's own and never come from outside.
//
// Whoever needs the database opens a storage of its own, also in other processes. Each is one connection,
// which any thread may use; they meet in SQLite's locks, for which a statement waits as patience.h tells.
//
// The database heals itself. A damaged index is made anew from its table. A file that is damaged elsewhere, or no
// database at all, is replaced by an empty one. When the file has been deleted or moved away from under a storage,
// the next statement that writes creates it anew, with the tables that this storage knew, and succeeds. Inside a
// transaction it fails instead, since the statements before it are lost; the caller starts the transaction again.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "storage/connection.h"
#include "storage/database_file.h"
#include "storage/storage_error.h"
#include "utils/expected.h"

namespace talvo_sdk::storage {

struct Column {
  std::string name;
  std::string definition;  // such as "TEXT PRIMARY KEY"
};

class SqliteStorage {
 public:
  // Creates the folder and the file where they are missing. Once the token has fired, a statement that meets a
  // lock fails at once.
  static Expected<std::unique_ptr<SqliteStorage>, StorageError> open(const std::filesystem::path& config_dir,
                                                                     const std::stop_token& stop = {});

  // Tables

  // Does nothing when the table exists. One that lacks columns gets them; but when one of them may not be NULL and has
  // no default, its rows can't, and it is made anew. `index`, such as "t_by_age ON t (created_at)", is made with the
  // table.
  Expected<void, StorageError> create_table(std::string_view table, const std::vector<Column>& columns,
                                            std::string_view index = {});
  Expected<void, StorageError> drop_table(std::string_view table);
  Expected<bool, StorageError> table_exists(const std::string& table);

  // Returns the row's id.
  Expected<std::int64_t, StorageError> insert(std::string_view table, const Row& values);

  // These two return how many rows have changed.
  Expected<std::size_t, StorageError> update(std::string_view table, const Row& values,
                                             std::string_view condition, const Parameters& parameters = {});
  Expected<std::size_t, StorageError> remove(std::string_view table, std::string_view condition,
                                             const Parameters& parameters = {});

  // What `remove` would do now, without doing it: on a full disk both fail. Not for use inside a transaction.
  Expected<std::size_t, StorageError> try_remove(std::string_view table, std::string_view condition,
                                                 const Parameters& parameters = {});

  // No columns: all of them. No condition: every row.
  Expected<std::vector<Row>, StorageError> select(std::string_view table,
                                                  const std::vector<std::string>& columns = {},
                                                  std::optional<std::string_view> condition = {},
                                                  const Parameters& parameters = {});

  // Makes the table's indexes anew. A row that doesn't match its entry there is neither changed nor removed.
  Expected<void, StorageError> reindex(std::string_view table);

  // Any one statement. The first two run those that return no rows; the second tells how many rows have
  // changed.
  Expected<void, StorageError> execute_raw(std::string_view sql, const Parameters& parameters = {});
  Expected<std::size_t, StorageError> execute_with_recovery(std::string_view sql,
                                                            const Parameters& parameters = {});
  Expected<std::vector<Row>, StorageError> query_raw(std::string_view sql, const Parameters& parameters = {});

  // A transaction spans all that is done on this object until it ends, by whichever thread.
  Expected<void, StorageError> begin_transaction();
  Expected<void, StorageError> commit_transaction();
  Expected<void, StorageError> rollback_transaction();

  // Texts under keys

  Expected<void, StorageError> write(const std::string& key, const std::string& value);
  Expected<std::optional<std::string>, StorageError> read(const std::string& key);

  // Fails while nothing has ever been written.
  Expected<void, StorageError> clear(const std::string& key);

  // Writes the value if the key has none, or still has the expected one, and returns the value that the key
  // has then. Of several writers who start together one wins, and all learn its value.
  Expected<std::string, StorageError> put_if(const std::string& key, const std::string& expected,
                                             const std::string& value);

  // The file

  std::string get_db_path() const;

  // Whether the database answers, if need be after a repair.
  bool health_check();

 private:
  template <typename Result>
  using Operation = std::function<Expected<Result, SqliteError>(Connection&)>;
  using Statements = std::vector<std::string>;

  SqliteStorage(std::filesystem::path path, std::stop_token stop, Connection connection);

  // Runs the operation, and once more when the file had to be opened anew.
  template <typename Result>
  Expected<Result, StorageError> run(const Operation<Result>& operation);

  // With the mutex held.
  Expected<void, StorageError> reconnect(Check check);

  const std::filesystem::path path_;
  const std::stop_token stop_;
  std::mutex mutex_;  // guards what follows
  Connection connection_;
  std::map<std::string, Statements> tables_;  // those that create each table created here
};

}  // namespace talvo_sdk::storage
