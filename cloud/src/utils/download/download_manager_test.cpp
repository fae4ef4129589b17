// The order of downloads, newer versions, failures, the daily window and the stop.
#include "utils/download/download_manager.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>

#include "loopback/server.h"
#include "support/files.h"
#include "support/manual_clock.h"
#include "support/received.h"
#include "support/temporary_directory.h"
#include "utils/json/json.h"

namespace talvo_sdk::download {
namespace {

using namespace std::chrono_literals;
using loopback::Gate;
using loopback::Reply;
using testing::ElementsAre;

// A manager with a real server on the loopback, a clock that the test moves by hand, and its
// events noted as text such as "completed A1". The order of the members matters: the manager comes
// last, so it is destroyed first and its processor ends while the server, the clock and the list
// of events still exist.
struct Manager {
  Manager() { server.on("GET *", Reply{.body = "content"}); }

  // The file of "A" in version "1" is called "A1", on the server too.
  DownloadItem item(const std::string& id, const std::string& version, std::uint8_t priority = 0) const {
    return {.download_url = server.url("/" + id + version),
            .destination_path = directory.path() / (id + version),
            .id = id,
            .queue_key = id,
            .version = version,
            .priority = priority};
  }
  void add(DownloadItem item) {
    manager.ensure_processor_started();
    manager.add_to_queue(std::move(item));
  }
  // Whatever was queued before has been dealt with when this returns.
  bool works_off_its_queue() {
    // The number grows with each call, so the wait below can't be satisfied by the marker of an
    // earlier call. The marker has the lowest priority and is the youngest entry, so what is
    // pending goes before it, retries included.
    const std::string version = std::to_string(++markers);
    add(item("last", version));
    return events.AwaitValue("completed last" + version);
  }

  void note(const DownloadEvent& event) {
    // In the order of DownloadEvent::Kind, whose value is the index.
    constexpr std::array kNames = {"started", "completed", "failed", "cancelled"};
    events.Add(fmt::format("{} {}{}{}", kNames[event.kind], event.item.id, event.item.version,
                           event.needs_new_link ? ", needs a new link" : ""));
  }

  support::ManualClock clock;
  loopback::Server server;
  const support::TemporaryDirectory directory;
  support::Received<std::string> events;
  int markers = 0;
  tasks::Runtime runtime{{.clock = clock}};
  DownloadManager manager{runtime, [this](const DownloadEvent& event) { note(event); }};
};

TEST(DownloadManager, FetchesEachFileOnceByPriorityAndThenByAge) {
  Manager manager;
  DownloadItem same_file = manager.item("A", "1", 9);
  // Another key and a higher priority, but the destination of A1: the queue finds the file by its
  // path and adds no second entry.
  same_file.queue_key = "another";
  for (const auto& item : {manager.item("A", "1"), manager.item("B", "1", 1), manager.item("C", "1", 3),
                           manager.item("D", "1", 1), manager.item("B", "1", 9), same_file,
                           manager.item("E", "1"), manager.item("E", "2")}) {
    // Added without starting the processor, so that all entries are waiting before the first is
    // chosen.
    manager.manager.add_to_queue(item);
  }
  ASSERT_TRUE(manager.works_off_its_queue());
  // C goes first with priority 3, then B and D with 1 in the order they came, then A and E with 0.
  // The later priority of 9 for B and A changes nothing, as the entry that waits keeps its own. E1
  // has given way to E2.
  EXPECT_THAT(manager.server.lines(),
              ElementsAre("GET /C1", "GET /B1", "GET /D1", "GET /A1", "GET /E2", "GET /last1"));
  // Six files with a start and a completion each.
  EXPECT_EQ(manager.events.All().size(), 12);
}

TEST(DownloadManager, LetsTheNewestVersionTakeThePlaceOfARunningOne) {
  Manager manager;
  // The gate of the first reply is never opened, so that run can end only by being cancelled. The
  // second request for the same path gets the next reply.
  manager.server.on("GET /A1", Reply{.hold = Gate()}, Reply{.body = "one"});
  manager.server.on("GET /A2", Reply{.hold = Gate()});
  manager.add(manager.item("A", "1"));
  manager.server.wait_for("GET /A1");
  manager.add(manager.item("A", "2"));
  // Now the queue holds version 1 again under a new number, while the first run of version 1 may
  // still be ending.
  manager.add(manager.item("A", "1"));  // the end of the first run must not take this entry along

  ASSERT_TRUE(manager.events.AwaitValue("completed A1"));
  EXPECT_EQ(manager.events.All().at(1), "cancelled A1");
  EXPECT_EQ(support::content_of(manager.directory.path() / "A1"), "one");
}

// The accents of a model are in its file's name, not in its version.
TEST(DownloadManager, LetsAnotherFileOfTheSameVersionTakeThePlaceOfARunningOne) {
  Manager manager;
  manager.server.on("GET /A1", Reply{.hold = Gate()});
  manager.add(manager.item("A", "1"));
  manager.server.wait_for("GET /A1");
  DownloadItem other = manager.item("A", "1");
  other.download_url = manager.server.url("/other");
  // Key and version are the same, so only the path tells the queue that this is a different file.
  // Both files have the same name in the events: the cancelled one is the first, the completed one
  // the other.
  other.destination_path = manager.directory.path() / "other";
  manager.add(other);

  ASSERT_TRUE(manager.events.AwaitValue("completed A1"));
  EXPECT_EQ(manager.events.All().at(1), "cancelled A1");
  EXPECT_EQ(support::content_of(other.destination_path), "content");
}

TEST(DownloadManager, GivesUpAfterFourTriesUntilTheItemIsAddedAgain) {
  Manager manager;
  manager.server.on("GET /A1", Reply{.status = 404});
  manager.add(manager.item("A", "1"));
  ASSERT_TRUE(manager.works_off_its_queue());
  // The first try and three retries each send a start, but only the last sends a failure. The
  // marker follows them, because a retried entry keeps its place ahead of it.
  EXPECT_THAT(manager.events.All(), ElementsAre("started A1", "started A1", "started A1", "started A1",
                                                "failed A1", "started last1", "completed last1"));

  manager.server.on("GET /A1", Reply{.body = "content", .cut_after = 3}, Reply{.body = "content"});
  manager.add(manager.item("A", "1"));
  // The cut try has brought 3 bytes, so the manager sleeps instead of counting a failure. The test
  // waits for that sleep before it moves the clock.
  ASSERT_TRUE(manager.clock.await_sleeper(3s));
  manager.clock.advance(3s);
  ASSERT_TRUE(manager.events.AwaitValue("completed A1"));
  // Four requests ended in 404 and the fifth was cut, so the sixth is the one that resumes after
  // the 3 bytes already on disk.
  EXPECT_EQ(manager.server.wait_for("GET /A1", 6).header("Range"), "bytes=3-");
}

TEST(DownloadManager, CountsNoTryThatHasBroughtBytes) {
  Manager manager;
  manager.server.on("GET /A1", Reply{.headers = {{"ETag", "\"1\""}}, .body = "content", .cut_after = 1});
  manager.add(manager.item("A", "1"));
  // Each try brings one of the 7 bytes, so six are cut and the seventh completes the file. That is
  // more than the four tries an item has when nothing comes.
  for (int cuts = 0; cuts < 6; ++cuts) {
    ASSERT_TRUE(manager.clock.await_sleeper(3s));
    manager.clock.advance(3s);
  }
  ASSERT_TRUE(manager.events.AwaitValue("completed A1"));
  EXPECT_EQ(support::content_of(manager.directory.path() / "A1"), "content");

  // The same bytes again and again are none.
  manager.server.on("GET /B1", Reply{.body = "content", .cut_after = 1, .ranges = false});
  manager.add(manager.item("B", "1"));
  ASSERT_TRUE(manager.clock.await_sleeper(3s));
  manager.clock.advance(3s);
  EXPECT_TRUE(manager.events.AwaitValue("failed B1"));
  // The first try brings a new byte and isn't counted. The next four start over and bring the same
  // byte, so they use up the first try and its three retries: 1 + 4 = 5.
  EXPECT_EQ(manager.server.requests("GET /B1").size(), 5);
}

TEST(DownloadManager, DropsAFileThatFailsItsCheckWithoutAnEvent) {
  Manager manager;
  DownloadItem wrong = manager.item("A", "1");
  wrong.check = [](const auto&, const auto&) { return false; };
  manager.add(wrong);
  ASSERT_TRUE(manager.works_off_its_queue());
  // One start only: a failed check isn't retried.
  EXPECT_THAT(manager.events.All(), ElementsAre("started A1", "started last1", "completed last1"));

  // The entry was removed, so the same version is accepted as a new one, this time without a
  // check.
  manager.add(manager.item("A", "1"));
  EXPECT_TRUE(manager.events.AwaitValue("completed A1"));
}

TEST(DownloadManager, WaitsForTheWindowInItsTimeZoneAndTakesTheNewestLinkThen) {
  Manager manager;  // it is midnight in UTC, and 09:00 in Tokyo
  manager.manager.set_download_time_window(DownloadTimeWindow::from_strings("09:01", "06:00", "Asia/Tokyo"));
  DownloadItem expired = manager.item("A", "1");
  expired.download_url = manager.server.url("/expired");
  expired.check = [](const auto&, const auto&) { return false; };
  manager.add(expired);
  // The window is 60 seconds away, so the looks at 0 and 30 seconds find it closed and the one at
  // 60 finds it open.
  for (int look = 0; look < 2; ++look) {
    ASSERT_TRUE(manager.clock.await_sleeper(30s));
    EXPECT_TRUE(manager.server.lines().empty());
    // Replaces link and check in the waiting entry. Otherwise the old link would be requested and
    // its check would refuse the file.
    manager.add(manager.item("A", "1"));  // the same with a new link and digest
    manager.clock.advance(30s);
  }
  EXPECT_TRUE(manager.events.AwaitValue("completed A1"));
  EXPECT_THAT(manager.server.lines(), ElementsAre("GET /A1"));

  // The time is outside these hours in UTC, but an unknown zone leaves the window open.
  manager.manager.set_download_time_window(DownloadTimeWindow::from_strings("12:00", "12:01", "Nowhere"));
  EXPECT_TRUE(manager.works_off_its_queue());
}

TEST(DownloadManager, AsksForANewLinkOnceAfterEachWait) {
  Manager manager;  // it is midnight in UTC
  manager.manager.set_download_time_window(DownloadTimeWindow::from_strings("01:00", "02:00", "UTC"));
  manager.server.on("GET /A1", Reply{.status = 403});
  for (int day = 0; day < 2; ++day) {
    manager.add(manager.item("A", "1"));
    // By the time the processor sleeps it has marked the entry as waiting, so the link counts as
    // old when the window opens.
    ASSERT_TRUE(manager.clock.await_sleeper(30s));
    manager.clock.advance(1h);
    ASSERT_TRUE(manager.events.AwaitValue("failed A1, needs a new link")) << day;
    // The failed entry is replaced by one that hasn't waited. The clock still stands at 01:00, so
    // it is tried at once, and its failure asks for nothing.
    manager.add(manager.item("A", "1"));
    ASSERT_TRUE(manager.events.AwaitValue("failed A1")) << "the new link hasn't waited";
    // Without this, the waits of the second day would find the events of the first. The 23 hours
    // lead back to midnight, when the window is closed.
    manager.events.Clear();
    manager.clock.advance(23h);
  }
}

TEST(DownloadManager, AsksForANewLinkOnceAfterAnotherFileHasTakenItsTime) {
  Manager manager;
  Gate gate;
  manager.server.on("GET /A1", Reply{.body = "content", .hold = gate});
  manager.server.on("GET /B1", Reply{.status = 403});
  manager.add(manager.item("A", "1"));
  manager.server.wait_for("GET /A1");
  // B is pending while A is held at the gate. The completion of A marks it as having waited,
  // without any window.
  manager.add(manager.item("B", "1"));
  gate.open();
  ASSERT_TRUE(manager.events.AwaitValue("failed B1, needs a new link"));
  manager.add(manager.item("B", "1"));
  EXPECT_TRUE(manager.events.AwaitValue("failed B1"));
}

// The links of several models expire together, and the first to fail brings new ones for all.
TEST(DownloadManager, TriesANewLinkThatComesDuringTheLastTry) {
  Manager manager;
  Gate gate;
  const Reply expired{.status = 403};
  manager.server.on("GET /expired", expired, expired, expired, Reply{.status = 403, .hold = gate});
  DownloadItem item = manager.item("A", "1");
  item.download_url = manager.server.url("/expired");
  manager.add(item);
  // With the fourth request under way the retries are used up. The item added now gives the entry
  // its new link and a count of 0, so the 403 behind the gate leads to another try, which uses
  // that link.
  manager.server.wait_for("GET /expired", 4);
  manager.add(manager.item("A", "1"));
  gate.open();
  EXPECT_TRUE(manager.events.AwaitValue("completed A1"));
}

TEST(DownloadManager, StopsInEveryWaitAndStartsAfresh) {
  Manager manager;
  manager.manager.set_throttle_speed(1);
  manager.add(manager.item("A", "1"));
  manager.add(manager.item("B", "1"));
  // The first wait is the throttle's pause within a download, with B pending behind it.
  ASSERT_TRUE(manager.clock.await_sleeper(4s));
  manager.manager.stop();
  EXPECT_TRUE(exists(manager.directory.path() / "A1.tmp"));

  manager.manager.set_throttle_speed({});
  manager.manager.set_download_time_window(DownloadTimeWindow::from_strings("12:00", "13:00", "UTC"));
  manager.add(manager.item("C", "1"));
  // The second wait is for the window, with C pending.
  ASSERT_TRUE(manager.clock.await_sleeper(30s));
  manager.manager.stop();

  manager.manager.set_download_time_window({});
  ASSERT_TRUE(manager.works_off_its_queue());
  // Neither B nor C is ever requested, because each stop emptied the queue. The marker shows that
  // a new processor runs.
  EXPECT_THAT(manager.server.lines(), ElementsAre("GET /A1", "GET /last1"));
}

TEST(DownloadTimeWindow, TakesTwoDifferentTimesOfDay) {
  // The end is 06:00 throughout, so a start at 06:00 fails for being equal. The others fail for
  // their form or range, such as hour 24, minute 60, added seconds or a space at the end.
  for (const char* start : {"", "06:00", "24:00", "10:60", "10:00:00", "10", "-1:00", "10:00 "}) {
    EXPECT_FALSE(DownloadTimeWindow::from_strings(start, "06:00", "UTC")) << start;
  }
  const auto night = DownloadTimeWindow::from_strings("22:00", "06:00", "UTC");
  EXPECT_EQ(json::debug(night),
            R"(Some(DownloadTimeWindow { start: 22:00:00, end: 06:00:00, timezone: "UTC" }))");
  // The window crosses midnight. Its start belongs to it and its end doesn't: 05:59:59 is inside,
  // while 06:00 waits 16 hours for 22:00.
  EXPECT_EQ(night->duration_until_start(12h), 10h);
  EXPECT_EQ(night->duration_until_start(22h), 0s);
  EXPECT_EQ(night->duration_until_start(6h - 1s), 0s);
  EXPECT_EQ(night->duration_until_start(6h), 16h);
  const auto noon = DownloadTimeWindow::from_strings("12:00", "13:00", "UTC");
  EXPECT_EQ(noon->duration_until_start(11h), 1h);
  EXPECT_EQ(noon->duration_until_start(12h + 30min), 0s);
  // Past the end of a window within one day the wait runs to the next day's start: 11 hours to
  // midnight and 12 more.
  EXPECT_EQ(noon->duration_until_start(13h), 23h);
}

}  // namespace
}  // namespace talvo_sdk::download
