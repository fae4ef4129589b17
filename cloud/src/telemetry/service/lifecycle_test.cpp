// How a service starts and ends, alone and with the SDK.
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <future>
#include <thread>

#include "support/log_of.h"
#include "telemetry/service/setup.h"
#include "telemetry/service/test_fixture.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using loopback::Gate;
using loopback::Reply;

// Returns when somebody is about to open the database, who shares a lock on its folder meanwhile.
void await_opener(const std::filesystem::path& directory) {
  const int folder = open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  for (int look = 0; look < 30'000 && flock(folder, LOCK_EX | LOCK_NB) == 0; ++look) {
    flock(folder, LOCK_UN);
    std::this_thread::sleep_for(1ms);
  }
  close(folder);
}

TEST(Lifecycle, StartsOnceAndOnlyWithAnAddress) {
  Producer p;
  EXPECT_EQ(error_of(p.queue("1")), "Telemetry service not initialized");
  TelemetryServiceConfig wrong = p.config;
  wrong.url = "ftp://host/path?key=secret";
  EXPECT_THAT(error_of(p.service.initialize(wrong)),
              AllOf(StartsWith("Initialization error: Invalid URL format: ftp://host/path"),
                    Not(HasSubstr("secret"))));
  p.start();
  EXPECT_EQ(error_of(p.service.initialize(p.config)), "Initialization error: Service already initialized");
}

TEST(Lifecycle, StartsOnceForManyThreads) {
  Producer p;
  const auto config =
      create_telemetry_config(p.services(), {}, "/api/v1/events/x", "t", "c", p.directory.path(), {});
  const auto service = wrap_telemetry_service(p.delivery, p.system_info);
  std::vector<std::jthread> threads;
  for (int n = 0; n < 4; ++n) {
    threads.emplace_back([&] {
      EXPECT_TRUE(ensure_initialized(*service, config));
      EXPECT_TRUE(service->enqueue_event(p.raw("1")));
    });
  }
  threads.clear();
  EXPECT_THAT(p.delivered("POST /api/v1/events/x"), SizeIs(4));
}

TEST(Lifecycle, LeavesItsRowsToTheNextServiceOfItsClient) {
  Producer p;
  p.store({"1"});
  p.service.set_client_id("other");
  p.store({"2"});
  TelemetryService next(p.delivery, p.system_info);
  ASSERT_TRUE(next.initialize(p.config));
  EXPECT_THAT(p.delivered(), ElementsAre("1"));
  p.service.restart_background_worker();
  EXPECT_THAT(p.delivered(), ElementsAre("1", "2"));
}

TEST(Lifecycle, ShutsDownWithAnExitEventAndCanStartAgain) {
  for (const bool in_memory : {false, true}) {
    Producer p;
    if (in_memory) p.config.storage = {};
    p.store({"1"});
    EXPECT_TRUE(p.service.shutdown());
    EXPECT_FALSE(p.service.is_initialized());
    EXPECT_THAT(p.delivered(), ElementsAre("1", HasSubstr(R"("TerminateReason":"shutdown")")));
    EXPECT_EQ(std::filesystem::is_empty(p.directory.path()), in_memory);

    p.start();
    ASSERT_TRUE(p.queue("2"));
    EXPECT_THAT(p.delivered(), ElementsAre("1", _, "2"));
  }
}

TEST(Lifecycle, ShutsDownInTenSecondsWhenTheServerIsSilent) {
  Producer p;
  p.config.timeout_secs = 1h;
  p.store({"1"});
  p.server.on("POST *", Reply{.hold = Gate()});
  auto shutdown = std::async([&] { return p.service.shutdown(); });
  p.server.wait_for("*");
  p.clock.advance(10s);
  EXPECT_TRUE(shutdown.get());
  EXPECT_THAT(p.rows(), ElementsAre("Pending 0", "Pending 0"));
}

TEST(Lifecycle, WarnsOfAServiceThatIsDroppedWhileItRuns) {
  const auto log_of_drop = [](const std::function<void(Producer&)>& before) {
    return support::log_of([&] {
      Producer p;
      p.start();
      before(p);
    });
  };
  const auto warning = HasSubstr("TelemetryService dropped without proper shutdown");
  EXPECT_THAT(log_of_drop([](Producer&) {}), warning);
  EXPECT_THAT(log_of_drop([](Producer& p) { p.service.stop_background_worker(p.clock.now()); }),
              Not(warning));
  EXPECT_THAT(log_of_drop([](Producer& p) { p.delivery.finish(p.clock.now()); }), Not(warning));
}

// ---- With the SDK

TEST(End, DeliversTheLastEventsBehindTheEarlierOnes) {
  Producer p;
  p.start();
  Gate gate;
  p.server.on("POST *", Reply{.hold = gate});
  ASSERT_TRUE(p.queue("1"));
  p.server.wait_for("*");

  p.delivery.begin_end();
  p.service.stop_background_worker(p.clock.now());
  EXPECT_TRUE(p.service.send_event_synchronously(p.raw("2"), {}));
  auto finished = std::async([&] { p.delivery.finish(p.clock.after(700ms)); });
  ASSERT_TRUE(p.clock.await_sleeper(700ms));
  gate.open();
  finished.get();
  EXPECT_THAT(p.delivered(), ElementsAre("1", "2"));
  EXPECT_THAT(p.rows(), IsEmpty());
}

TEST(End, CutsOffASilentServerAndKeepsTheRows) {
  Producer p;
  p.config.timeout_secs = 1h;
  p.start();
  p.server.on("POST *", Reply{.hold = Gate()});
  auto under_way = std::async([&] { return p.service.send_event_synchronously(p.raw("1"), {}); });
  p.server.wait_for("*");
  p.delivery.begin_end();
  EXPECT_TRUE(under_way.get());

  auto finished = std::async([&] { p.delivery.finish(p.clock.after(700ms)); });
  p.server.wait_for("*", 2);
  ASSERT_TRUE(p.clock.await_sleeper(700ms));
  p.clock.advance(700ms);
  finished.get();
  EXPECT_THAT(p.rows(), ElementsAre("Pending 0"));
}

// Whether it still takes events or waits for the last reply only.
TEST(End, GivesTheRequestsOfALogoutTimeOfTheirOwn) {
  for (const auto waited : {0ms, 350ms}) {
    Producer p;
    p.start();
    Gate gate;
    p.server.on("POST *", Reply{.hold = gate});
    ASSERT_TRUE(p.queue("1"));
    p.server.wait_for("*");
    auto stopped = std::async([&] { p.service.stop_background_worker(p.clock.after(700ms)); });
    ASSERT_TRUE(p.clock.await_sleeper(350ms));
    p.clock.advance(waited);
    ASSERT_TRUE(p.clock.await_sleeper(350ms));
    p.delivery.begin_end();
    stopped.get();

    auto finished = std::async([&] { p.delivery.finish(p.clock.after(700ms)); });
    ASSERT_TRUE(p.clock.await_sleeper(700ms));
    gate.open();
    finished.get();
    EXPECT_THAT(p.rows(), IsEmpty()) << waited / 1ms;
  }
}

// Another program holds the database throughout, and the clock stands still. The worker would wait for five seconds.
TEST(End, DeliversFromMemoryWithoutWaitingForTheDatabase) {
  Producer p;
  const auto other = p.database();
  ASSERT_TRUE(other->execute_raw("BEGIN EXCLUSIVE"));
  ASSERT_TRUE(p.service.initialize(p.config));
  ASSERT_TRUE(p.queue("1"));
  await_opener(p.directory.path());
  const auto start = std::chrono::steady_clock::now();
  p.delivery.finish(p.clock.after(700ms));
  EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
  EXPECT_THAT(p.server.requests(), SizeIs(1));
}

// The clock stands still, so each of these would hang if it waited for the deadline.
TEST(End, WaitsNeitherForAServerThatRefusesNorForAWorkerThatWasStopped) {
  for (const bool stopped : {false, true}) {
    Producer p;
    p.start();
    p.server.on("POST *", Reply{.status = 503});
    if (stopped) p.service.stop_background_worker(p.clock.now());
    p.delivery.begin_end();
    ASSERT_TRUE(p.queue("1"));
    p.delivery.finish(p.clock.after(700ms));
    EXPECT_THAT(p.rows(), ElementsAre(stopped ? "Pending 0" : "Pending 1"));
  }
}

TEST(End, StoresNothingOnceItsTimeIsOver) {
  Producer p;
  p.store({});
  p.delivery.stop_storing();
  EXPECT_THAT(error_of(p.queue("1")), HasSubstr("Failed to store event: "));
  EXPECT_THAT(p.rows(), IsEmpty());
}

}  // namespace
}  // namespace talvo_sdk::telemetry
