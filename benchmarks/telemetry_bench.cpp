// What an event costs: queueing it beside a bare prepared INSERT, and choosing the next row behind a long backlog
// beside a short one. The events have about 750 bytes.
#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <sqlite3.h>

#include <chrono>
#include <memory>
#include <stdexcept>
#include <string>

#include "side_by_side.h"
#include "support/temporary_directory.h"
#include "telemetry/resiliency/sqlite_store.h"
#include "telemetry/service/telemetry_service.h"
#include "utils/text/uuid.h"

namespace {

using namespace talvo_sdk;
using namespace talvo_sdk::telemetry;

// Two benchmarks share this event of 751 bytes, 740 of them filler. QueueEvent times the service's
// enqueueing against an INSERT into a table that Backlog has set up; ChooseNextEvent times the
// same selection on two Backlogs of different length. Whatever fails during preparation or in a
// measured call to the store throws through Must.
const TelemetryEvent kEvent = RawEvent{.json_data = fmt::format(R"({{"text":"{}"}})", std::string(740, 'x'))};

template <typename Result>
void Must(const Result& result) {
  if (!result) throw std::runtime_error(result.error().text());
}

// A table of its own with that many Pending rows.
struct Backlog {
  // One row goes in through the store, so that it has the form the store itself writes; SQL then
  // multiplies it, which is far quicker than storing each.
  explicit Backlog(int rows) {
    const auto now = times::Instant::from(tasks::Clock::real().wall_now());
    Must(store->initialize());
    Must(store->store_event(StoredTelemetryEvent::with_tags(kEvent, "c", {}, now)));
    // The numbers run from 2 to the wanted count, one copy for each: 100 rows are the first and 99
    // copies. The 2 comes without a check, so fewer than two rows can't be had. Each copy gets a
    // random key of its own but shares the time of creation.
    Must(database->execute_raw(fmt::format(
        "WITH RECURSIVE copies(n) AS (SELECT 2 UNION ALL SELECT n + 1 FROM copies WHERE n < {}) "
        "INSERT INTO t SELECT hex(randomblob(16)), event_json, status, 0, created_at, NULL, NULL, "
        "client_id FROM t, copies",
        rows)));
  }

  void ChooseNext() const {
    Must(store->delete_expired_events("c", kUsualMaxEventAge));
    benchmark::DoNotOptimize(store->get_next_event_for_processing("c").value().value());
  }

  // Declared first, so that it is destroyed last, after both connections into it have closed.
  const support::TemporaryDirectory directory;
  const std::unique_ptr<ResiliencyStorage> store =
      ResiliencySqliteStorage::open(directory.path(), "t", tasks::Clock::real()).value();
  const std::unique_ptr<storage::SqliteStorage> database =
      storage::SqliteStorage::open(directory.path()).value();
};

void QueueEvent(benchmark::State& state) {
  const support::TemporaryDirectory directory;
  Delivery delivery({});
  TelemetryService service(delivery, std::make_shared<const system_info::SystemInfo>());
  Must(service.initialize({.url = "https://events.invalid",
                           .table_name = "t",
                           .client_name = "c",
                           .storage = {directory.path()}}));
  delivery.await_workers(delivery.clock().after(std::chrono::seconds(5)));  // the worker opens the table
  // Stopped before the measuring, so that a turn holds the queueing alone.
  service.stop_background_worker({});

  const Backlog bare(2);
  const storage::Row row = bare.database->select("t").value().at(0);
  sqlite3* database = nullptr;
  sqlite3_stmt* statement = nullptr;
  sqlite3_open(bare.database->get_db_path().c_str(), &database);
  sqlite3_prepare_v2(database, "INSERT INTO t VALUES (?, ?, 'Pending', 0, ?, NULL, NULL, 'c')", -1,
                     &statement, nullptr);
  // These two bindings survive sqlite3_reset, so only the key is bound anew each turn. They point
  // into row, which outlives the statement.
  sqlite3_bind_text(statement, 2, row.at("event_json").c_str(), -1, SQLITE_STATIC);
  sqlite3_bind_text(statement, 3, row.at("created_at").c_str(), -1, SQLITE_STATIC);

  SideBySide(
      state, [&] { Must(service.enqueue_event(kEvent)); },
      [&] {
        // The identifier is a temporary that is gone before the step runs, so SQLite has to copy
        // it.
        sqlite3_bind_text(statement, 1, text::new_uuid().c_str(), -1, SQLITE_TRANSIENT);
        if (sqlite3_step(statement) != SQLITE_DONE) state.SkipWithError("insert failed");
        sqlite3_reset(statement);
      });
  sqlite3_finalize(statement);
  sqlite3_close(database);
}
BENCHMARK(QueueEvent)->UseManualTime()->Unit(benchmark::kMicrosecond);

// "Ours" has 100,000 rows, "bare" 100.
void ChooseNextEvent(benchmark::State& state) {
  const Backlog many(100'000), few(100);
  SideBySide(
      state, [&] { many.ChooseNext(); }, [&] { few.ChooseNext(); });
}
BENCHMARK(ChooseNextEvent)->UseManualTime()->Unit(benchmark::kMicrosecond)->Iterations(2000);

}  // namespace
