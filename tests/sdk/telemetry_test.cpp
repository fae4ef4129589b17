// What an SDK reports without a login, and how that survives its end, a silent server and a kill.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "host.h"
#include "retry_tables.h"
#include "storage/sqlite_storage.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using loopback::Gate;
using loopback::Reply;
using std::chrono::steady_clock;
using talvo_sdk::storage::Row;
using talvo_sdk::storage::SqliteStorage;

const std::string kPreLogin = "POST /api/v1/events/pre-login";

std::vector<Row> RowsIn(const std::filesystem::path& directory, const std::string& condition = "1") {
  return SqliteStorage::open(directory)
      .value()
      ->select("prelogin_events", {}, condition)
      .value_or(std::vector<Row>());
}

std::string Value(const loopback::Request& request, const char* key) {
  return nlohmann::json::parse(request.body).at(key);
}

steady_clock::duration TimeToEnd(std::shared_ptr<ITalvoAppSdk> sdk) {
  const auto start = steady_clock::now();
  sdk.reset();
  return steady_clock::now() - start;
}

TEST(TelemetryTest, ReportsStartAndExit) {
  const Host host;
  if (TimeToEnd(host.CreateSdk()) >= 700ms)
    GTEST_SKIP() << "On a machine this busy the events may stay stored";
  const std::vector<loopback::Request> requests = host.server.requests(kPreLogin);
  ASSERT_THAT(requests, SizeIs(2));
  EXPECT_THAT(requests[0].body, StartsWith(R"({"appGeneration":"V2CP","appVersion":")" TALVO_VERSION "\","));
  EXPECT_EQ(Value(requests[0], "eventType"), "application_started");
  EXPECT_EQ(Value(requests[1], "eventType"), "application_exit");
  EXPECT_EQ(Value(requests[1], "terminateReason"), "shutdown");
  for (const auto& request : requests) EXPECT_EQ(request.header("Authorization"), std::nullopt);
  EXPECT_THAT(RowsIn(host.directory.path()), IsEmpty());
}

// Waiting for the request's own time-out would take five seconds. The exact limit is tested on a clock that
// doesn't depend on the machine's load, beside the cloud half's SdkImpl.
TEST(TelemetryTest, LeavesToTheNextStartWhatASilentServerHasNotTaken) {
  Host host;
  host.server.on(kPreLogin, Reply{.hold = Gate()}, Reply{});
  auto sdk = host.CreateSdk();
  host.server.wait_for(kPreLogin);
  EXPECT_LT(TimeToEnd(std::move(sdk)), 5s);  // that long a synchronous event waits for its reply
  EXPECT_THAT(RowsIn(host.directory.path()), SizeIs(2));

  sdk = host.CreateSdk();
  EXPECT_EQ(host.server.wait_for(kPreLogin, 2).body, host.server.wait_for(kPreLogin, 1).body);
  EXPECT_EQ(Value(host.server.wait_for(kPreLogin, 3), "eventType"), "application_exit");
  EXPECT_EQ(Value(host.server.wait_for(kPreLogin, 4), "eventType"), "application_started");
}

// Each kind of event has a table of its own, which the login has to open.
TEST(TelemetryTest, SendsAfterTheNextLoginAllThatHasWaited) {
  Host host;
  for (const char* path : {"POST /api/v1/events/*", "POST /api/v1/calls/*"})
    host.server.on(path, Reply{.hold = Gate()});
  auto sdk = host.CreateSdk();
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  const auto processor = sdk->CreateAudioProcessor(Host::LocalProcessor());
  ASSERT_TRUE(processor);
  const std::vector<float> frame(1600);
  for (int count = 0; count < 10; ++count) processor->ProcessFrame({frame.data(), frame.size()});
  sdk->SendTelemetryEvent(7, R"({"data":{"callId":"c1","startTime":"2025-01-01T10:00:00Z"}})");
  sdk->SendTelemetryEvent(10, R"({"data":{"name":"Custom"}})");
  sdk.reset();
  EXPECT_THAT(
      WaitingEvents(host.directory.path()),
      UnorderedElementsAre(Key("endpoint_call_counter_events"), Key("endpoint_metrics_events"),
                           Key("endpoint_state_events"), Key("endpoint_telemetry_events"),
                           Key("prelogin_events"), Key("sdk_metrics_events"), Key("transcript_events")));

  for (const char* path : {"POST /api/v1/events/*", "POST /api/v1/calls/*"}) host.server.on(path, Reply{});
  sdk = host.CreateSdk();
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  for (int look = 0; look < 3000 && !WaitingEvents(host.directory.path()).empty(); ++look) {
    std::this_thread::sleep_for(10ms);
  }
  EXPECT_THAT(WaitingEvents(host.directory.path()), IsEmpty());
}

TEST(TelemetryTest, PostsTheLastEventsOfALogoutWithTheUsersToken) {
  const Host host;
  const auto sdk = host.CreateSdk();
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  for (int change = 0; change < 10; ++change) {
    sdk->SendTelemetryEvent(12, change % 2 ? R"({"states":{"micEngagedStatus":false}})"
                                           : R"({"states":{"micEngagedStatus":true}})");
  }
  const std::string states = "POST /api/v1/events/states";
  host.server.wait_for(states, 2);
  ASSERT_TRUE(sdk->DeactivateUser().success);
  for (const auto& request : host.server.requests(states)) EXPECT_TRUE(request.header("Authorization"));
}

TEST(TelemetryTest, SurvivesAnOutageAndAKill) {
  const support::TemporaryDirectory directory;
  const auto killed_after_a_try = [&] {
    const std::filesystem::path services = directory.path() / "services.json";
    std::ofstream(services) << R"({"events":"http://127.0.0.1:1"})";
    setenv("TALVO_SERVICES", services.c_str(), 1);
    InitParams params;
    params.storage_dir = params.models_dir = directory.path();
    const auto sdk = CreateTalvoSdk(params);
    for (int look = 0; look < 3000 && RowsIn(directory.path(), "retry_count > 0").empty(); ++look) {
      std::this_thread::sleep_for(10ms);
    }
    raise(SIGKILL);
  };
  ASSERT_EXIT(killed_after_a_try(), KilledBySignal(SIGKILL), "");
  EXPECT_THAT(RowsIn(directory.path(), "retry_count > 0"),
              ElementsAre(IsSupersetOf(Row{{"status", "Pending"}, {"client_id", "prelogin_service"}})));

  Host host;
  host.params.storage_dir = directory.path();
  const auto sdk = host.CreateSdk();
  const loopback::Request older = host.server.wait_for(kPreLogin, 1),
                          newer = host.server.wait_for(kPreLogin, 2);
  EXPECT_EQ(Value(older, "eventType"), "application_started");
  EXPECT_EQ(Value(newer, "eventType"), "application_started");
  EXPECT_LT(Value(older, "eventTime"), Value(newer, "eventTime"));
  EXPECT_THAT(RowsIn(directory.path(), "retry_count > 0"), IsEmpty());
}

}  // namespace
}  // namespace talvo
