// Events that are collected before it is known where they go.
#include <chrono>
#include <future>
#include <thread>

#include "telemetry/resiliency/table_row.h"
#include "telemetry/service/test_fixture.h"
#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace std::chrono_literals;
using namespace testing;

// Each test starts with a service that is already collecting in preflight mode, in a directory of
// its own. The constructor uses EXPECT because ASSERT returns from the function, which a
// constructor doesn't allow.
struct Preflight : Producer {
  Preflight() { EXPECT_TRUE(service.initialize_preflight(directory.path(), "c", config.environment)); }

  TelemetryTrait::Result promote() { return service.promote_preflight(config.url, config.environment, "K"); }
  bool has_preflight_table() const { return database()->table_exists("appinsights_preflight").value(); }

  // The raw events that have arrived, out of their envelopes.
  Texts arrived() {
    // dump() turns the parsed value back into JSON text, so an event queued as "1" compares equal
    // to "1" here.
    Texts events;
    for (const std::string& body : delivered()) {
      events.push_back(json::Any::parse(body)["data"]["baseData"]["properties"].dump());
    }
    return events;
  }
};

TEST(Preflight, SendsNothingUntilItIsPromotedAndThenFollowsTheAddress) {
  Preflight p;
  ASSERT_TRUE(p.queue("1"));
  // Refused because of the mode, before the address is looked at.
  EXPECT_THAT(error_of(p.service.update_telemetry_config(p.config.url, {}, {})),
              HasSubstr("still in preflight"));
  // The sender can't be built for this address, so the promotion ends before it touches a table.
  // The service stays in preflight mode, and the promotion below can still succeed.
  EXPECT_THAT(error_of(p.service.promote_preflight("nowhere", {}, {})),
              HasSubstr("Invalid URL format: nowhere"));
  EXPECT_THAT(p.arrived(), IsEmpty());
  EXPECT_THAT(p.rows("appinsights_preflight"), ElementsAre("Pending 0"));

  ASSERT_TRUE(p.promote());
  EXPECT_THAT(p.arrived(), ElementsAre("1"));
  EXPECT_FALSE(p.has_preflight_table());
  EXPECT_THAT(error_of(p.promote()), EndsWith("Service is not in preflight mode"));

  // Changes address and key together; the next event has to show both.
  ASSERT_TRUE(p.service.update_telemetry_config(p.server.url("/api/v1/events/new"), {}, "L"));
  ASSERT_TRUE(p.queue("2"));
  EXPECT_THAT(p.delivered("POST /api/v1/events/new"), ElementsAre(StartsWith(R"({"iKey":"L")")));
}

TEST(Preflight, LosesNoEventThatComesDuringThePromotion) {
  Preflight p;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&, thread] {
      for (int n = 0; n < 10; ++n) {
        EXPECT_TRUE(p.queue("1"));
        // The first thread promotes after its third event, while the other three may still be
        // queueing, so events can arrive before, during and after the move.
        if (thread == 0 && n == 2) {
          EXPECT_TRUE(p.promote());
        }
      }
    });
  }
  // Destroying the jthreads joins them, so all 4 * 10 events are queued before they are counted.
  threads.clear();
  EXPECT_THAT(p.arrived(), SizeIs(40));
  EXPECT_FALSE(p.has_preflight_table());
}

// The wait is the subject here: a promotion that doesn't wait for the writer fails within it.
TEST(Preflight, WaitsForAnotherWriter) {
  Preflight p;
  ASSERT_TRUE(p.queue("1"));
  const auto writer = p.database();
  ASSERT_TRUE(
      create_retry_table(*writer, "appinsights_events"));  // so that only the transaction has to write
  // Holds SQLite's write lock on a second connection, which the promotion's own BEGIN IMMEDIATE
  // has to wait for.
  ASSERT_TRUE(writer->execute_raw("BEGIN IMMEDIATE"));
  auto promoted = std::async([&] { return p.promote(); });
  // Besides the waiting, this shows that the promotion runs on another thread: a deferred task
  // would report deferred, not timeout.
  EXPECT_EQ(promoted.wait_for(300ms), std::future_status::timeout);
  ASSERT_TRUE(writer->commit_transaction());
  EXPECT_EQ(error_of(promoted.get()), "");
  EXPECT_THAT(p.arrived(), ElementsAre("1"));
}

TEST(Preflight, MovesAllRowsOrNoneAndCanTryAgain) {
  Preflight p;
  ASSERT_TRUE(p.queue("1") && p.queue("2"));
  const auto database = p.database();
  // The target already holds a copy of the second row. CREATE TABLE AS takes over no constraints,
  // so the unique index is needed to make the copying of that row fail.
  ASSERT_TRUE(database->execute_raw(
      "CREATE TABLE appinsights_events AS SELECT * FROM appinsights_preflight WHERE rowid = 2"));
  ASSERT_TRUE(database->execute_raw("CREATE UNIQUE INDEX ids ON appinsights_events (id)"));
  EXPECT_THAT(error_of(p.promote()), HasSubstr("Failed to copy preflight events: "));
  // The rollback has brought back the state before the attempt, including the mode, which is what
  // makes a second attempt possible.
  EXPECT_TRUE(p.service.is_preflight());
  EXPECT_THAT(p.rows("appinsights_preflight"), SizeIs(2));

  EXPECT_EQ(database->remove("appinsights_events", "1").value(), 1);
  ASSERT_TRUE(p.promote());
  EXPECT_THAT(p.arrived(), ElementsAre("1", "2"));
}

// Each table has the columns that the versions which have opened it knew.
TEST(Preflight, MovesRowsBetweenTablesOfDifferentVersions) {
  for (const std::string later : {"appinsights_events", "appinsights_preflight"}) {
    Preflight p;
    ASSERT_TRUE(p.queue("1"));
    // Created ahead of the promotion so that either table can get the extra column. Copying by
    // position or with SELECT * would fail on the differing columns.
    ASSERT_TRUE(create_retry_table(*p.database(), "appinsights_events"));
    ASSERT_TRUE(p.database()->execute_raw("ALTER TABLE " + later + " ADD later TEXT"));
    EXPECT_EQ(error_of(p.promote()), "");
    EXPECT_THAT(p.arrived(), ElementsAre("1"));
  }
}

TEST(Preflight, OutlivesAnotherServiceThatDiscardsTheTable) {
  Preflight p;
  TelemetryService other(p.delivery, p.system_info);
  other.set_config_directory(p.directory.path());
  const auto discard = [&] {
    // The path isn't usable as a directory. It doesn't matter, because the directory set
    // beforehand takes precedence over the argument.
    ASSERT_TRUE(other.initialize_preflight("/dev/null", "c", {}));
    ASSERT_TRUE(other.discard_preflight());
    EXPECT_FALSE(other.is_initialized() || other.is_preflight() || p.has_preflight_table());
  };
  discard();
  // The other service has dropped the table under this one, so storing has to bring it back. The
  // second discard then takes this event with it.
  EXPECT_TRUE(p.queue("1"));
  discard();
  EXPECT_TRUE(p.promote());
  // After the promotion a discard succeeds without doing anything, so the service keeps running
  // and delivers the next event.
  EXPECT_TRUE(p.service.discard_preflight());
  EXPECT_TRUE(p.queue("2"));
  EXPECT_THAT(p.arrived(), ElementsAre("2"));
}

TEST(Preflight, KeepsItsRowsWhenItIsShutDown) {
  Preflight p;
  ASSERT_TRUE(p.queue("1"));
  EXPECT_TRUE(p.service.shutdown());
  EXPECT_FALSE(p.service.is_preflight());
  // One event was queued, but two rows are expected once the service has shut down, and both stay
  // in the preflight table for a later run.
  EXPECT_THAT(p.rows("appinsights_preflight"), ElementsAre("Pending 0", "Pending 0"));
}

}  // namespace
}  // namespace talvo_sdk::telemetry
