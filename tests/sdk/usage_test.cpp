// Each second of sound is billed once, to the user who was logged in.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <map>
#include <string>
#include <vector>

#include <nlohmann/json.hpp>

#include "host.h"
#include "storage/sqlite_storage.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Pair;

constexpr std::string_view kUsage = "POST /api/v1/events/sdk/counter";

void LogIn(Host& host, ITalvoAppSdk& sdk, const std::string& user) {
  host.account.details["userId"] = user;
  host.account.serve(host.server);
  ASSERT_TRUE(sdk.ActivateApiKey("key").success);
}

void Push(IAudioProcessor& processor, int seconds) {
  const std::vector<float> samples(320);
  for (int frame = 0; frame < 50 * seconds; ++frame) processor.ProcessFrame({samples.data(), samples.size()});
}

// By user. The service tells an event that has come twice by its key.
std::map<std::string, int> Billed(const std::vector<loopback::Request>& requests) {
  std::map<std::string, nlohmann::json> events;
  for (const loopback::Request& request : requests) {
    const auto event = nlohmann::json::parse(request.body);
    events[event.at("iKey")] = event;
  }
  std::map<std::string, int> seconds;
  for (const auto& [key, event] : events) {
    for (const auto& stream : event.at("metrics")) {
      seconds[event.at("endpoint").at("userId")] += stream.at("duration").get<int>();
    }
  }
  return seconds;
}

TEST(Usage, IsBilledUpToTheLogoutAndUpToTheEnd) {
  Host host;
  auto sdk = host.CreateSdk();
  LogIn(host, *sdk, "A");
  const auto processor = sdk->CreateAudioProcessor(Host::LocalProcessor());
  ASSERT_TRUE(processor);
  Push(*processor, 3);
  ASSERT_TRUE(sdk->DeactivateUser().success);
  Push(*processor, 2);
  LogIn(host, *sdk, "B");
  Push(*processor, 1);
  sdk.reset();

  // On a crowded machine the end's short deadline may pass. The next start then sends what is left.
  sdk = host.CreateSdk();
  LogIn(host, *sdk, "C");
  host.server.wait_for(kUsage, 2);
  EXPECT_THAT(Billed(host.server.requests(kUsage)), ElementsAre(Pair("A", 3), Pair("B", 1)));
}

// Another program holds the database from before the login, and lets go of it after the logout or never.
TEST(Usage, IsBilledWhileTheDatabaseIsLocked) {
  Host host;
  const auto database = talvo_sdk::storage::SqliteStorage::open(host.directory.path()).value();
  ASSERT_TRUE(database->execute_raw("BEGIN EXCLUSIVE"));
  auto sdk = host.CreateSdk();
  const auto start = std::chrono::steady_clock::now();
  LogIn(host, *sdk, "A");
  EXPECT_LT(std::chrono::steady_clock::now() - start, 9s);  // a statement waits for five seconds
  const auto processor = sdk->CreateAudioProcessor(Host::LocalProcessor());
  ASSERT_TRUE(processor);
  Push(*processor, 3);
  ASSERT_TRUE(sdk->DeactivateUser().success);
  LogIn(host, *sdk, "B");
  Push(*processor, 2);
  sdk.reset();
  EXPECT_THAT(Billed(host.server.requests(kUsage)), ElementsAre(Pair("A", 3), Pair("B", 2)));
}

// Another program takes the database at the last moment, and keeps it.
TEST(Usage, IsBilledWhenTheDatabaseIsLockedJustBeforeTheEnd) {
  Host host;
  auto sdk = host.CreateSdk();
  LogIn(host, *sdk, "A");
  const auto processor = sdk->CreateAudioProcessor(Host::LocalProcessor());
  ASSERT_TRUE(processor);
  Push(*processor, 3);
  const auto database = talvo_sdk::storage::SqliteStorage::open(host.directory.path()).value();
  ASSERT_TRUE(database->execute_raw("BEGIN EXCLUSIVE"));
  sdk.reset();
  EXPECT_THAT(Billed(host.server.requests(kUsage)), ElementsAre(Pair("A", 3)));
}

TEST(Usage, OutlastsAnEndWithoutTheEventService) {
  Host host;
  auto sdk = host.CreateSdk();
  LogIn(host, *sdk, "A");
  auto processor = sdk->CreateAudioProcessor(Host::LocalProcessor());
  ASSERT_TRUE(processor);
  Push(*processor, 2);
  processor.reset();
  host.server.on("POST /api/v1/events/*", loopback::Reply{.hold = loopback::Gate()});
  const auto start = std::chrono::steady_clock::now();
  sdk.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start,
            5s);  // end_test.cpp holds it to one, also on a busy machine

  const std::size_t unanswered = host.server.requests(kUsage).size();
  sdk = host.CreateSdk();
  LogIn(host, *sdk, "B");
  EXPECT_THAT(Billed({host.server.wait_for(kUsage, unanswered + 1)}), ElementsAre(Pair("A", 2)));
}

}  // namespace
}  // namespace talvo
