// What both retry stores promise, and how the one in the database deals with damage.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <limits>

#include "support/manual_clock.h"
#include "support/temporary_directory.h"
#include "telemetry/resiliency/memory_storage.h"
#include "telemetry/resiliency/sqlite_store.h"
#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using enum EventStatus;

struct Store : Test {
  // Each call opens the same table "t" once more, so a test can look at the file as a second store
  // or a restarted program would see it.
  std::unique_ptr<ResiliencyStorage> open_table() {
    auto opened = ResiliencySqliteStorage::open(directory.path(), "t", clock).value();
    EXPECT_TRUE(opened->initialize());
    return opened;
  }

  times::Instant now() const { return times::Instant::from(clock.wall_now()); }

  // The row is created at the clock's present moment, so tests set its age by moving the clock.
  // The returned copy has the id that updating and deleting need.
  StoredTelemetryEvent add(const std::string& body, EventStatus status = Pending,
                           const std::string& client = "c") {
    auto row = StoredTelemetryEvent::with_tags(RawEvent{.json_data = body}, client, {}, now());
    row.status = status;
    EXPECT_TRUE(store->store_event(row));
    return row;
  }

  // Folds the three outcomes into one text: the error's, the event's body, or "none" where the
  // store has no row to give.
  static std::string body(const ResiliencyStorage::Result<ResiliencyStorage::Event>& row) {
    if (!row) return row.error().text();
    return row->has_value() ? (*row)->event.body() : "none";
  }
  static std::vector<std::string> bodies(const ResiliencyStorage::Result<ResiliencyStorage::Events>& rows) {
    std::vector<std::string> texts;
    for (const StoredTelemetryEvent& row : rows.value()) texts.push_back(row.event.body());
    return texts;
  }
  std::string next() { return body(store->get_next_event_for_processing("c")); }

  // Declared before `store`, so that the clock it refers to and the directory it writes in outlive
  // it.
  support::ManualClock clock;
  const support::TemporaryDirectory directory;
  std::unique_ptr<ResiliencyStorage> store;
};

struct EachStore : Store, WithParamInterface<bool> {
  EachStore() { store = GetParam() ? std::make_unique<MemoryStorage>(clock) : open_table(); }
};

TEST_P(EachStore, GivesAClientItsDueRowsOldestFirst) {
  EXPECT_EQ(next(), "none");
  EXPECT_EQ(store->has_pending_events("c"), false);
  const auto start = clock.wall_now();
  // "3" is stored first but created 1 ms after the others, so it comes last only if the store
  // sorts by creation and not by insertion.
  clock.advance(1ms);
  add("3");
  clock.set_wall(start);
  add("other", Pending, "d");
  add("failed", Failed);
  StoredTelemetryEvent first = add("1");
  add("2");
  EXPECT_THAT(bodies(store->get_pending_events("c")), ElementsAre("1", "2", "3"));
  EXPECT_EQ(store->has_pending_events("c"), true);

  first.mark_rate_limited(30, now());
  ASSERT_TRUE(store->update_event_status(first));
  // One millisecond short of the 30 seconds "1" isn't due, which leaves "2" and "3". Taking "2"
  // doesn't remove it, so the count is still 2.
  clock.advance(30s - 1ms);
  EXPECT_EQ(next(), "2");
  EXPECT_EQ(store->count_pending_events("c"), 2);
  // Now the 30 seconds have passed exactly, and that is enough. "1" is the oldest row again, for
  // its creation time hasn't changed.
  clock.advance(1ms);
  EXPECT_EQ(next(), "1");
  EXPECT_EQ(body(store->peek_next_pending_event("c")), "1");

  // The longest wait is cut to 48 hours. With the clock one second back, the retry time lies 48
  // hours and one second ahead; no limit set by this clock could, so the row counts as due instead
  // of being stuck.
  first.mark_rate_limited(std::numeric_limits<std::uint64_t>::max(), now());
  ASSERT_TRUE(store->update_event_status(first));
  EXPECT_EQ(next(), "2");
  clock.set_wall(clock.wall_now() - 1s);  // no rate limit lasts longer than that one did
  EXPECT_EQ(next(), "1");
}

TEST_P(EachStore, KeepsAllOfARowUntilItIsDeleted) {
  // The single nanosecond shows that the creation time isn't rounded on its way through the store.
  auto row = StoredTelemetryEvent::with_tags(CustomEvent{"a"}, "c", {{"k", "v"}}, {1'750'000'000, 1});
  row.retry_count = 3;
  row.retry_after = now();
  ASSERT_TRUE(store->store_event(row));
  StoredTelemetryEvent read = store->get_next_event_for_processing("c").value().value();
  // Leaves out `last_attempt_at`, which the store itself sets when it hands out the row; that is
  // checked apart.
  const auto parts = [](const auto& r) {
    return std::tie(r.id, r.tags, r.retry_count, r.created_at, r.retry_after);
  };
  EXPECT_EQ(parts(read), parts(row));
  EXPECT_EQ(read.last_attempt_at, now());

  // An update has to clear a field too: a store that wrote only the values present would keep the
  // old retry time.
  read.retry_after.reset();
  ++read.retry_count;
  ASSERT_TRUE(store->update_event_status(read));
  const StoredTelemetryEvent updated = store->get_event_by_id(row.id).value().value();
  EXPECT_EQ(parts(updated), parts(read));
  EXPECT_EQ(updated.last_attempt_at, now());

  // Deleting still succeeds after the trial, which shows that the trial left the row in place.
  EXPECT_TRUE(store->try_delete_event(row.id));
  EXPECT_TRUE(store->delete_event(row.id));
  EXPECT_EQ(store->try_delete_event(row.id).error().kind, ResiliencyError::EventNotFound);
  EXPECT_EQ(store->delete_event(row.id).error().text(), "Event not found with id: " + row.id);
  EXPECT_EQ(store->update_event_status(row).error().kind, ResiliencyError::EventNotFound);
}

TEST_P(EachStore, DeletesByAge) {
  add("old");
  add("old and done", Succeeded);
  add("other", Pending, "d");
  add("other and failed", Failed, "d");
  // After this millisecond and the hour below, the first four rows are 1 h and 1 ms old and "just
  // in time" is exactly 1 h old. Only what is older than the limit goes.
  clock.advance(1ms);
  add("just in time");
  clock.advance(1h);
  // Both ages reach behind the year 0. They must give an error and delete nothing, as the counts
  // below confirm.
  EXPECT_EQ(store->delete_expired_events("c", std::chrono::seconds::max()).error().kind,
            ResiliencyError::StorageError);
  EXPECT_FALSE(store->cleanup_old_events(std::numeric_limits<std::uint64_t>::max()));

  EXPECT_THAT(bodies(store->get_expired_events("c", 1h)), UnorderedElementsAre("old", "old and done"));
  EXPECT_EQ(store->delete_expired_events("c", 1h), 2);
  // Only "other and failed" is left to clean up: "old and done" went with the expired rows, and
  // "other" is still Pending.
  EXPECT_EQ(store->cleanup_old_events(1), 1);
  EXPECT_EQ(next(), "just in time");
  EXPECT_EQ(store->count_pending_events("d"), 1);
}

INSTANTIATE_TEST_SUITE_P(, EachStore, Bool(), [](const auto& in) { return in.param ? "Memory" : "Sqlite"; });

struct SqliteStore : Store {
  SqliteStore() { store = open_table(); }

  std::string scrambled(std::string_view text) { return scrambler.encrypt_with_key(text).value(); }
  // Has no WHERE and so changes every row; the tests call it while the table holds just one.
  void change(const std::string& assignment) {
    ASSERT_TRUE(database->execute_raw("UPDATE t SET " + assignment));
  }

  // A second connection to the store's file, to read and damage rows behind its back. It comes
  // before `scrambler`, which is made from it.
  const std::shared_ptr<storage::SqliteStorage> database =
      storage::SqliteStorage::open(directory.path()).value();
  encryption::XorEncryption scrambler{database};
};

TEST_F(SqliteStore, WritesAndReadsTheRowsOfOtherVersions) {
  clock.advance(250ms);
  const StoredTelemetryEvent event = add("1");
  // The table refuses an id that it already has, whereas MemoryStorage replaces the row.
  EXPECT_THAT(store->store_event(event).error().text(), HasSubstr("Failed to store event: "));
  const std::string bare = R"({"Raw":{"event_type":"CustomEvent","json_data":"1"}})";
  const storage::Row row =
      database->select("t", {}, "retry_after IS NULL AND last_attempt_at IS NULL").value().at(0);
  EXPECT_EQ(row.at("event_json"), scrambled(R"({"event":)" + bare + "}"));
  EXPECT_EQ(row.at("created_at"), "2025-06-15T00:00:00.250+00:00");

  // An empty text and the word NULL both have to be read as no time. A RateLimited row without a
  // retry time is due at once.
  change("status = 'RateLimited', retry_after = '', last_attempt_at = 'NULL'");
  // Three more shapes of the payload: the event alone, the event in an array, and an object whose
  // tags are null.
  for (const std::string& payload : {bare, "[" + bare + "]", R"({"tags":null,"event":)" + bare + "}"}) {
    change("event_json = '" + scrambled(payload) + "'");
    EXPECT_EQ(next(), "1") << payload;
  }
}

TEST_F(SqliteStore, DeletesOnlyTheRowThatCannotBeRead) {
  for (const std::string& damage : std::vector<std::string>{
           "id = NULL", "event_json = 'not base64'", "event_json = '" + scrambled("\xff") + "'",
           "event_json = '" + scrambled("{}") + "'", "retry_count = -1", "created_at = '2025'"}) {
    // Both rows have the same creation time, so the broken one, stored first, is usually met first
    // and has to be passed over.
    add("broken");
    change(damage);
    const StoredTelemetryEvent good = add("good");
    EXPECT_EQ(next(), "good") << damage;
    ASSERT_TRUE(store->delete_event(good.id));
    // With the good row deleted, an empty table proves that the broken one was removed and not
    // merely skipped.
    EXPECT_THAT(database->select("t").value(), IsEmpty()) << damage;
  }
}

TEST_F(SqliteStore, EndsWithAnErrorWhenABrokenRowStays) {
  add("broken");
  change("id = NULL");
  // The trigger makes SQLite drop the deletion without an error. The store has to notice that the
  // row is still there, or it would meet it again and again without end.
  ASSERT_TRUE(
      database->execute_raw("CREATE TRIGGER keep BEFORE DELETE ON t BEGIN SELECT RAISE(IGNORE); END"));
  EXPECT_THAT(next(), StartsWith("Storage operation failed: "));
}

TEST_F(SqliteStore, DeletesNothingWhileTheKeyCannotBeRead) {
  add("1");
  ASSERT_TRUE(database->execute_raw("ALTER TABLE talvo_config RENAME TO hidden"));
  // `abs` of the smallest 64-bit integer overflows, which SQLite reports as an error, so every
  // read of the key through this view fails. The row looks unreadable then, though nothing is
  // wrong with it.
  ASSERT_TRUE(
      database->execute_raw("CREATE VIEW talvo_config AS "
                            "SELECT config_key, abs(-9223372036854775808) AS config_value FROM hidden"));
  EXPECT_THAT(next(), HasSubstr("Key storage error: "));
  ASSERT_TRUE(database->execute_raw("DROP VIEW talvo_config"));
  ASSERT_TRUE(database->execute_raw("ALTER TABLE hidden RENAME TO talvo_config"));
  // The row is readable again once the key is, so it must have outlasted the failure.
  EXPECT_EQ(next(), "1");
}

TEST_F(SqliteStore, GoesOnInAFileThatWasDeletedUnderIt) {
  add("lost");
  std::filesystem::remove(directory.path() / "talvo.db");
  add("kept");
  // Reads through a new store, which opens the file by its path. The old connection alone might
  // still see the deleted file and prove nothing.
  EXPECT_THAT(bodies(open_table()->get_pending_events("c")), ElementsAre("kept"));
}

// The id stands in the table and in its index. Whichever of the two is damaged, the row would be posted for ever.
TEST_F(SqliteStore, DeletesARowThatDoesNotMatchItsIndex) {
  // Round 0 damages the first place in the file where the id stands, round 1 the second.
  for (const int damaged : {0, 1}) {
    const std::string id = add("1").id;
    std::fstream file(directory.path() / "talvo.db", std::ios::in | std::ios::out | std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    std::size_t place = bytes.find(id);
    if (damaged == 1) place = bytes.find(id, place + 1);
    ASSERT_NE(place, bytes.npos);
    // Picks a letter that differs from the present one, whatever that is.
    file.seekp(static_cast<std::streamoff>(place)).put(id[0] == 'a' ? 'b' : 'a');
    file.close();

    // Opened anew, so that the rows come from the changed file and not from pages read before.
    store = open_table();
    StoredTelemetryEvent row = store->get_next_event_for_processing("c").value().value();
    row.retry_count = 1;
    EXPECT_TRUE(store->update_event_status(row)) << damaged;
    EXPECT_TRUE(store->delete_event(row.id)) << damaged;
    EXPECT_EQ(next(), "none") << damaged;
  }
}

// The columns that the first version had to have. An upgrade must not lose such rows, whatever columns it adds.
TEST_F(SqliteStore, KeepsTheRowsOfATableThatLacksColumns) {
  add("kept");
  ASSERT_TRUE(
      database->execute_raw("CREATE TABLE old (id TEXT PRIMARY KEY, event_json TEXT NOT NULL, "
                            "status TEXT NOT NULL, created_at TEXT NOT NULL, client_id TEXT NOT NULL)"));
  // Copies the rows without `retry_count`, `retry_after` and `last_attempt_at`; the copy then
  // takes the name of the dropped table.
  ASSERT_TRUE(
      database->execute_raw("INSERT INTO old SELECT id, event_json, status, created_at, client_id FROM t"));
  ASSERT_TRUE(database->drop_table("t"));
  ASSERT_TRUE(database->execute_raw("ALTER TABLE old RENAME TO t"));
  store = open_table();
  add("new");
  EXPECT_THAT(bodies(store->get_pending_events("c")), ElementsAre("kept", "new"));
}

// Damage may have renamed it.
TEST_F(SqliteStore, MakesATableAnewWhoseRowsCannotGetAColumn) {
  // The first round has a row in the way when the column is missing. The second starts with the
  // empty table that the first one left.
  for (const bool is_empty : {false, true}) {
    if (!is_empty) add("lost");
    const auto damaged = storage::SqliteStorage::open(directory.path()).value();
    // Renamed through another connection while the store is open, so the store learns of it only
    // when it next uses the table.
    ASSERT_TRUE(damaged->execute_raw("ALTER TABLE t RENAME status TO statuz"));
    const StoredTelemetryEvent kept = add("kept");
    EXPECT_EQ(next(), "kept");
    ASSERT_TRUE(store->delete_event(kept.id));
  }
}

// The key lies in a part of the file that is sound, so only the writing of the row meets the damage.
TEST_F(SqliteStore, KeepsAnEventThatFindsTheFileDamaged) {
  const auto value = [&](const std::string& sql) {
    return std::stoi(database->query_raw("SELECT CAST(" + sql + " AS TEXT) AS value")->at(0).at("value"));
  };
  const int page_size = value("(SELECT page_size FROM pragma_page_size)");
  const int page = value("(SELECT rootpage FROM sqlite_master WHERE name = 't')");
  std::fstream file(directory.path() / "talvo.db", std::ios::in | std::ios::out | std::ios::binary);
  // SQLite counts pages from 1: with pages of 4096 bytes, page 3 starts at byte 8192. Overwrites
  // the root page of "t" and nothing else.
  file.seekp((page - 1) * page_size).write(std::string(page_size, 'x').data(), page_size);
  file.close();

  store = open_table();
  add("kept");
  EXPECT_EQ(next(), "kept");
  // A second store finds the event as well, so it is in the file and not just in the first store's
  // memory.
  EXPECT_THAT(bodies(open_table()->get_pending_events("c")), ElementsAre("kept"));
}

}  // namespace
}  // namespace talvo_sdk::telemetry
