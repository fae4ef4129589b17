// Writing a value under a key, beside a prepared statement on a bare SQLite connection that does the same.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <string>

#include "side_by_side.h"
#include "storage/sqlite_storage.h"
#include "support/temporary_directory.h"

namespace {

// Both sides write the same key again and again, with a number that grows by one each turn, so
// after the first turn the bare statement takes its update branch. It is prepared once and, with
// no transaction opened around it, commits at each step.
void KeyValueWrite(benchmark::State& state) {
  const support::TemporaryDirectory directory;
  const auto storage = talvo_sdk::storage::SqliteStorage::open(directory.path()).value();

  sqlite3* database = nullptr;
  sqlite3_stmt* statement = nullptr;
  sqlite3_open((directory.path() / "bare.db").c_str(), &database);
  sqlite3_exec(database, "CREATE TABLE t (k TEXT PRIMARY KEY, v TEXT NOT NULL)", nullptr, nullptr, nullptr);
  sqlite3_prepare_v2(database, "INSERT INTO t VALUES (?, ?) ON CONFLICT (k) DO UPDATE SET v = excluded.v", -1,
                     &statement, nullptr);

  int ours = 0;
  int bare = 0;
  SideBySide(
      state,
      [&] {
        if (!storage->write("key", std::to_string(++ours))) state.SkipWithError("write failed");
      },
      [&] {
        const std::string value = std::to_string(++bare);
        sqlite3_bind_text(statement, 1, "key", -1, SQLITE_STATIC);
        // Bound without a copy: the text has to outlive the step, and does, as it lives to the end
        // of the turn.
        sqlite3_bind_text(statement, 2, value.c_str(), -1, SQLITE_STATIC);
        if (sqlite3_step(statement) != SQLITE_DONE) state.SkipWithError("write failed");
        sqlite3_reset(statement);
      });
  sqlite3_finalize(statement);
  sqlite3_close(database);
}
BENCHMARK(KeyValueWrite)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
