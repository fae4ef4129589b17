// The requests that a service makes, and events that are sent at once.
#include <chrono>
#include <filesystem>
#include <future>

#include "telemetry/service/test_fixture.h"
#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using loopback::Gate;
using loopback::Reply;

TEST(Request, HasTheHeadersOfThatMoment) {
  Producer p;
  std::string authorization;
  p.config.header_provider = [&] {
    return http::Headers{
        {"Content-Type", "application/json"}, {"Authorization", authorization}, {"X-Own", "1"}};
  };
  p.start();
  const auto send = [&](const char* value) {
    authorization = value;
    EXPECT_TRUE(p.service.send_event_synchronously(p.raw("not even JSON"), {}));
    return p.server.requests().back();
  };
  const loopback::Request request = send("Bearer a b");
  EXPECT_EQ(request.body, "not even JSON");
  EXPECT_THAT(request.headers, IsSupersetOf(http::Headers{{"User-Agent", "talvo-sdk-telemetry/2.0.4"},
                                                          {"Content-Type", "application/json"},
                                                          {"Content-Type", "application/json"},
                                                          {"Authorization", "Bearer a b"},
                                                          {"X-Own", "1"}}));
  EXPECT_EQ(send("bearer c").header("Authorization"), "Bearer c");
  EXPECT_EQ(send("Token d").header("Authorization"), std::nullopt);
}

TEST(Request, GoesWhereTheOverrideSays) {
  Producer p;
  p.config.request_override = [&](const TelemetryEvent& event) -> OverriddenRequest {
    if (event.body() == "1") return {.url = p.server.url("/api/v1/events/other")};
    return {.body = "replaced"};
  };
  p.start();
  ASSERT_TRUE(p.queue("1") && p.queue("2"));
  EXPECT_THAT(p.delivered("POST /api/v1/events/other"), ElementsAre("1"));
  EXPECT_THAT(p.delivered("POST /v2/track"), ElementsAre("replaced"));
}

TEST(Request, InAnEnvelopeTellsOfTheMomentOfStoring) {
  Producer p;
  p.config.plain_json = false;
  p.store({"no JSON, and so given up"});
  ASSERT_TRUE(p.service.agent_login("acme.ann", "w", "t", "agent-7", "", "", "AT", ""));
  p.clock.advance(250ms);
  ASSERT_TRUE(p.service.enqueue_event(CustomEvent{"Ping", {{"from", "A"}}}));
  ASSERT_TRUE(p.service.agent_logout("w", "done"));
  p.clock.advance(1h);
  p.service.restart_background_worker();

  const Texts bodies = p.delivered();
  ASSERT_THAT(bodies, SizeIs(3));
  const std::string session = json::Any::parse(bodies[0])["tags"]["ai.session.id"];
  EXPECT_THAT(session, SizeIs(36));
  EXPECT_EQ(
      bodies[1],
      R"({"iKey":"00000000-0000-0000-0000-000000000000","name":"AppEvents","time":"2025-06-15T00:00:00.250Z",)"
      R"("tags":{"ai.application.ver":"2.0.1","ai.device.model":"unknown","ai.device.oemName":"unknown",)"
      R"("ai.device.osVersion":"unknown","ai.device.type":"PC","ai.session.id":")" +
          session +
          R"(","ai.user.authUserId":"agent-7","ai.user.id":"acme.ann"},"data":{"baseType":"EventData",)"
          R"("baseData":{"name":"Ping","properties":{"from":"A"},"ver":2}}})");
  EXPECT_THAT(p.rows(), IsEmpty());
}

TEST(SynchronousSend, StoresWhatMayStillArrive) {
  struct Case {
    Reply reply;
    std::string error;
    Texts rows;
  };
  const Case cases[] = {
      {{}, "", {}},
      {{.status = 503}, "", {"Pending 0"}},
      {{.hold = Gate()}, "", {"Pending 0"}},
      {{.status = 403}, "HTTP error: Request failed with status 403 Forbidden: ", {}},
  };
  for (const auto& [reply, error, rows] : cases) {
    Producer p;
    if (reply.hold) p.config.timeout_secs = 1s;
    p.store({});
    p.server.on("POST *", reply);
    EXPECT_EQ(error_of(p.service.send_event_synchronously(p.raw("1"), {})), error);
    EXPECT_EQ(p.rows(), rows) << reply.status;
  }
}

TEST(SynchronousSend, LeavesToTheWorkerWhatItsCallerHasStopped) {
  Producer p;
  p.start();
  p.server.on("POST *", Reply{.hold = Gate()}, Reply{});
  std::stop_source stop;
  auto sent = std::async([&] { return p.service.application_exit_synchronously("bye", stop.get_token()); });
  const std::string body = p.server.wait_for("*").body;
  stop.request_stop();
  EXPECT_TRUE(sent.get());
  EXPECT_THAT(p.delivered(), ElementsAre(body, HasSubstr(R"("TerminateReason":"bye")")));
}

// The database can't be opened at first.
TEST(Storing, GoesThroughMemoryUntilThereIsADatabase) {
  Producer p;
  const std::filesystem::path file = p.directory.path() / "talvo.db";
  std::filesystem::create_directory(file);
  p.start();
  ASSERT_TRUE(p.queue("1"));
  EXPECT_THAT(p.delivered(), ElementsAre("1"));

  p.server.on("POST *", Reply{.status = 503});
  ASSERT_TRUE(p.queue("2"));
  p.settle();
  std::filesystem::remove(file);
  p.clock.advance(1min);
  ASSERT_TRUE(p.queue("3"));
  p.settle();
  EXPECT_THAT(p.rows(), SizeIs(2));
}

// The database can be read, but not written.
TEST(Storing, GoesThroughMemoryWhileTheDiskIsFull) {
  Producer p;
  p.start();
  const auto database = p.database();
  ASSERT_TRUE(database->execute_raw(
      "CREATE TRIGGER full BEFORE INSERT ON t BEGIN SELECT RAISE(FAIL, 'disk full'); END"));
  ASSERT_TRUE(p.queue("1"));
  p.settle();
  p.server.on("POST *", Reply{.status = 503}, Reply{});
  ASSERT_TRUE(p.service.send_event_synchronously(p.raw("2"), {}));
  EXPECT_THAT(p.delivered(), ElementsAre("1", "2", "2"));

  p.service.stop_background_worker(p.clock.now());
  for (int n = 0; n < 1000; ++n) ASSERT_TRUE(p.queue("3"));
  EXPECT_EQ(
      error_of(p.queue("4")),
      "Initialization error: Failed to store event: Initialization error: Direct storage error: Storage "
      "operation failed: Too many events wait in memory");
  ASSERT_TRUE(database->execute_raw("DROP TRIGGER full"));
  EXPECT_TRUE(p.queue("5"));
  p.service.shutdown();
  EXPECT_THAT(p.delivered(), SizeIs(3 + 1000 + 2));
}

}  // namespace
}  // namespace talvo_sdk::telemetry
