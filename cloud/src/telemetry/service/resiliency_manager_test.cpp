// What becomes of stored events, seen from the server and in the table.
#include <chrono>
#include <filesystem>
#include <future>

#include "support/log_of.h"
#include "telemetry/resiliency/pass_lock.h"
#include "telemetry/service/test_fixture.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using loopback::Gate;
using loopback::Reply;

TEST(Pass, KeepsTheOrderThroughAnOutage) {
  Producer p;
  p.store({"1", "2", "3"});
  p.server.on("POST *", Reply{}, Reply{.status = 503}, Reply{});
  p.service.restart_background_worker();
  EXPECT_THAT(p.delivered(), ElementsAre("1", "2"));
  EXPECT_THAT(p.rows(), ElementsAre("Pending 1", "Pending 0"));

  ASSERT_TRUE(p.queue("4"));
  EXPECT_THAT(p.delivered(), ElementsAre("1", "2", "2", "3", "4"));
  EXPECT_THAT(p.rows(), IsEmpty());
}

TEST(Pass, DecidesByTheReply) {
  const std::pair<Reply, Texts> cases[] = {
      {{.status = 204}, {}},
      {{.status = 400}, {}},
      {{.status = 404}, {}},
      {{.status = 0}, {"Pending 1", "Pending 0"}},
      {{.status = 302, .headers = {{"Location", "/sign-in"}}}, {"Pending 1", "Pending 0"}},
      {{.status = 401}, {"Pending 1", "Pending 0"}},
      {{.status = 400, .body = "Network trouble"}, {"Pending 1", "Pending 0"}},
      {{.status = 425}, {"Pending 1", "Pending 0"}},
      {{.status = 507}, {"Pending 1", "Pending 0"}},
      {{.status = 429}, {"RateLimited 1", "Pending 0"}},
  };
  for (const auto& [reply, rows] : cases) {
    Producer p;
    p.store({"1", "2"});
    p.server.on("POST *", reply, Reply{});
    p.service.restart_background_worker();
    EXPECT_THAT(p.delivered(), SizeIs(rows.empty() ? 2 : 1)) << reply.status;
    EXPECT_EQ(p.rows(), rows) << reply.status;
  }
}

TEST(Pass, GivesUpBilledEventsOnlyForTheirOwnFault) {
  for (const int status : {400, 413, 422, 403, 404, 409, 501, 530}) {
    const bool is_at_fault = status == 400 || status == 413 || status == 422;
    Producer p;
    p.config.is_billed = true;
    p.store({"1"});
    p.server.on("POST *", Reply{.status = status});
    EXPECT_EQ(p.service.send_event_synchronously(p.raw("2"), {}).has_value(), !is_at_fault) << status;
    p.service.restart_background_worker();
    p.settle();
    EXPECT_EQ(p.rows(), is_at_fault ? Texts() : Texts({"Pending 1", "Pending 0"})) << status;
  }
}

TEST(Pass, LetsOthersOvertakeAnEventThatIsNeverAccepted) {
  Producer p;
  p.store({"bad", "2", "3"});
  p.server.on("POST *", [](const loopback::Request& request) {
    return Reply{.status = request.body == "bad" ? 500 : 200};
  });
  p.service.restart_background_worker();
  for (int pass = 0; pass < 5; ++pass) {
    ASSERT_TRUE(p.clock.await_sleeper(10s));
    p.clock.advance(10s);
  }
  ASSERT_TRUE(p.clock.await_sleeper(10s));
  EXPECT_THAT(p.delivered(), ElementsAre("bad", "bad", "bad", "2", "3", "bad", "bad"));

  // The next run knows it from the row.
  p.store({"4"});
  p.clock.advance(1h);
  TelemetryService next(p.delivery, p.system_info);
  ASSERT_TRUE(next.initialize(p.config));
  EXPECT_EQ(p.delivered().back(), "4");
  EXPECT_THAT(p.rows(), ElementsAre("RateLimited 6"));
}

// What came before the three answers tells nothing of the event.
TEST(Pass, PutsAnEventAsideForTenSecondsFirst) {
  for (const int former_status : {0, 429}) {
    Producer p;
    p.store({"bad"});
    int tries = 0;
    p.server.on("POST *", [&](const loopback::Request&) {
      return Reply{.status = ++tries <= 12 ? former_status : 500};
    });
    p.service.restart_background_worker();
    for (int pass = 1; pass < 15; ++pass) {
      ASSERT_TRUE(p.clock.await_sleeper(10s));
      p.clock.advance(60s);
    }
    ASSERT_TRUE(p.clock.await_sleeper(10s));
    p.clock.advance(10s);
    ASSERT_TRUE(p.clock.await_sleeper(10s));
    EXPECT_THAT(p.server.requests(), SizeIs(16)) << former_status;
  }
}

TEST(Pass, LetsYoungerEventsOvertakeOneThatIsRateLimited) {
  const std::pair<Reply, std::string> cases[] = {
      {{.status = 429, .body = "retry-after: 30"}, "2025-06-15T00:00:30+00:00"},
      {{.status = 429, .headers = {{"Retry-After", "5"}}}, "2025-06-15T00:01:00+00:00"},
  };
  for (const auto& [reply, retry_after] : cases) {
    Producer p;
    p.store({"1", "2"});
    p.server.on("POST *", reply, Reply{});
    p.service.restart_background_worker();
    p.settle();
    const storage::Row row = p.database()->select("t").value().at(0);
    EXPECT_EQ(row.at("last_attempt_at"), "2025-06-15T00:00:00+00:00");
    EXPECT_EQ(row.at("retry_after"), retry_after);

    p.clock.advance(10s);
    EXPECT_EQ(p.server.wait_for("*", 2).body, "2");
    ASSERT_TRUE(p.clock.await_sleeper(10s));
    p.clock.advance(50s);
    EXPECT_EQ(p.server.wait_for("*", 3).body, "1");
  }
}

TEST(Pass, GivesUpOnlyWhatIsTooOld) {
  for (const auto max_age :
       {std::optional<std::chrono::seconds>(), std::optional<std::chrono::seconds>(100h)}) {
    Producer p;
    p.config.max_event_age = max_age;
    p.store({"old"});
    p.clock.advance(1ms);
    p.store({"young"});
    p.clock.advance(max_age.value_or(48h));
    p.service.restart_background_worker();
    EXPECT_THAT(p.delivered(), ElementsAre("young"));
    EXPECT_THAT(p.rows(), IsEmpty());
  }
}

TEST(Pass, TakesARequestThatWasCutOffForNoAttempt) {
  Producer p;
  p.config.timeout_secs = 1h;
  p.start();
  p.server.on("POST *", Reply{.hold = Gate()}, Reply{});
  ASSERT_TRUE(p.queue("1"));
  p.server.wait_for("*");
  p.service.stop_background_worker(p.clock.now());
  EXPECT_THAT(p.rows(), ElementsAre("Pending 0"));

  p.service.restart_background_worker();
  EXPECT_THAT(p.delivered(), ElementsAre("1", "1"));
}

// With more events than there is time for.
TEST(Pass, LetsItsLastRequestEndBeforeALogout) {
  Producer p;
  p.start();
  Gate gate;
  p.server.on("POST *", Reply{.hold = gate}, Reply{});
  ASSERT_TRUE(p.queue("1"));
  p.server.wait_for("*");
  ASSERT_TRUE(p.queue("2"));
  auto stopped = std::async([&] { p.service.stop_background_worker(p.clock.after(700ms)); });
  ASSERT_TRUE(p.clock.await_sleeper(350ms));
  p.clock.advance(350ms);
  ASSERT_TRUE(p.clock.await_sleeper(350ms));
  gate.open();
  stopped.get();
  EXPECT_THAT(p.rows(), ElementsAre("Pending 0"));

  p.service.restart_background_worker();
  EXPECT_THAT(p.delivered(), ElementsAre("1", "2"));
}

// The disk is full when the event's turn comes, or just after the service has taken it.
TEST(Pass, PostsAnEventOnceThoughItsRowStays) {
  for (const bool taken : {false, true}) {
    Producer p;
    p.store({"1", "2"});
    Gate gate;
    p.server.on("POST *", Reply{.hold = gate}, Reply{});
    if (taken) {
      p.service.restart_background_worker();
      p.server.wait_for("*");
    }
    ASSERT_TRUE(p.database()->execute_raw(
        "CREATE TRIGGER full BEFORE DELETE ON t BEGIN SELECT RAISE(FAIL, 'the disk is full'); END"));
    gate.open();
    p.service.restart_background_worker();
    p.settle();
    ASSERT_TRUE(p.queue("3"));
    EXPECT_THAT(p.delivered(), SizeIs(taken ? 1 : 0));

    ASSERT_TRUE(p.database()->execute_raw("DROP TRIGGER full"));
    ASSERT_TRUE(p.queue("4"));
    EXPECT_THAT(p.delivered(), ElementsAre("1", "2", "3", "4"));
  }
}

TEST(Pass, PostsEachEventOnceWhenTwoServicesShareATable) {
  Producer p;
  Texts bodies;
  for (int n = 0; n < 200; ++n) bodies.push_back(std::to_string(n));
  p.store(bodies);

  // The second service starts while the first is in the middle of its pass.
  Gate gate;
  p.server.on("POST *", Reply{.hold = gate}, Reply{});
  p.service.restart_background_worker();
  p.server.wait_for("*");
  TelemetryService second(p.delivery, p.system_info);
  ASSERT_TRUE(second.initialize(p.config));
  ASSERT_TRUE(p.clock.await_sleeper(100ms));
  gate.open();
  p.server.wait_for("*", bodies.size(), 100s);
  ASSERT_TRUE(p.clock.await_sleeper(10s));
  p.clock.advance(100ms);
  EXPECT_EQ(p.delivered(), bodies);
}

TEST(Pass, RunsWithoutALockThatCannotBeHad) {
  Producer p;
  std::filesystem::create_directory(PassLock::file_for(p.directory.path(), "t"));
  p.start();
  ASSERT_TRUE(p.queue("1"));
  EXPECT_THAT(p.delivered(), ElementsAre("1"));
}

TEST(Pass, KeepsWhatWasSaidOutOfTheLogAndTheErrors) {
  const std::string log = support::log_of([] {
    const TelemetryEvent said = TranscriptPublishEvent{.utterances = {{.text = "rosebud"}}};
    Producer p;
    EXPECT_FALSE(p.service.enqueue_event(said));
    EXPECT_FALSE(p.service.send_event_synchronously(p.raw("rosebud"), {}));
    p.start();
    p.server.on("POST *", Reply{.status = 400, .body = "no rosebud"});
    EXPECT_TRUE(p.service.enqueue_event(said));
    p.settle();
    EXPECT_EQ(error_of(p.service.send_event_synchronously(said, {})),
              "HTTP error: Request failed with status 400 Bad Request: <10 bytes>");
  });
  EXPECT_THAT(log, HasSubstr("Cannot send event - service not initialized: TranscriptPublish("));
  EXPECT_THAT(log, HasSubstr("Resiliency: failed to send: HttpError("));
  EXPECT_THAT(log, Not(HasSubstr("rosebud")));
}

}  // namespace
}  // namespace talvo_sdk::telemetry
