// A host's road from login to logout.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "host.h"
#include "support/received.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Feeds a tone in real time until sound comes back.
bool Converts(IAudioProcessor& processor) {
  std::vector<float> samples(320);
  for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = i % 32 < 16 ? 0.1F : -0.1F;
  for (int frame = 0; frame < 500; ++frame) {
    if (processor.ProcessFrame({samples.data(), samples.size()}).frame_count > 0) return true;
    std::this_thread::sleep_for(20ms);
  }
  return false;
}

TEST(Session, FromAnApiKeyToConvertedSound) {
  const Host host;
  auto sdk = CreateTalvoSdk(InitParams{host.params});
  EXPECT_FALSE(sdk->CreateAudioProcessor(Host::LocalProcessor()));
  const SdkResult login = sdk->ActivateApiKey("key");
  ASSERT_TRUE(login.success) << login.message;
  const auto processor = sdk->CreateAudioProcessor(Host::LocalProcessor());
  ASSERT_TRUE(processor);
  EXPECT_TRUE(Converts(*processor));
  EXPECT_TRUE(sdk->DeactivateUser().success);
  EXPECT_EQ(host.server.lines("POST /oauth2/uak/logout").size(), 1U);
}

TEST(Session, AsksForCallsInTheNameOfTheUser) {
  Host host;
  support::Received<CallListEventData> lists;
  host.params.events.call_list_notify = [&](const auto& list) { lists.Add(list); };
  const auto sdk = host.CreateSdk();
  sdk->GetCallListAsync(0);
  const SdkResult refusal = lists.Await(1).at(0).result;
  EXPECT_FALSE(refusal.success);
  EXPECT_EQ(refusal.error_type, SdkErrorType::UNKNOWN_FAILURE);
  EXPECT_EQ(refusal.message, "Unknown error:'Not authenticated' occurred");
  EXPECT_THAT(host.server.lines("GET /api/v1/calls/*"), IsEmpty());

  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  sdk->GetCallListAsync(0);
  EXPECT_EQ(lists.Await(2).at(1).calls.at(0).call_id, "call-1");
  EXPECT_THAT(host.server.lines("GET /api/v1/calls/*"),
              ElementsAre("GET /api/v1/calls/history?groupId=G1&agentId=agent.one&pageSize=0"
                          "&callStatus=Completed"));
}

// The logout takes its time, and the host's other threads never rest.
TEST(Session, LogsOutOnceAndInAgainInsideTheCallback) {
  Host host;
  loopback::Gate logout;
  host.server.on("POST /oauth2/uak/logout", loopback::Reply{.body = "{}", .hold = logout},
                 loopback::Reply{.body = "{}"});
  std::shared_ptr<ITalvoAppSdk> sdk;
  support::Received<bool> logouts, logins;
  host.params.events.deactivation_notify = [&](const auto& event) {
    if (logins.Await(0).empty()) logins.Add(sdk->ActivateApiKey("key").success);
    logouts.Add(event.success);
  };
  sdk = host.CreateSdk();
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);

  std::atomic<bool> done = false;
  const auto send = [&] {
    while (!done) sdk->SendTelemetryEvent(10, R"({"name": "Busy"})");
  };
  std::jthread one(send), two(send);
  sdk->DeactivateUserAsync();
  host.server.wait_for("POST /oauth2/uak/logout");
  logout.open();
  EXPECT_THAT(logins.Await(1), ElementsAre(true));
  EXPECT_EQ(sdk->GetPortalVersion(), 2);
  EXPECT_TRUE(sdk->DeactivateUser().success);
  EXPECT_THAT(logouts.Await(2), ElementsAre(true, true));
  done = true;
}

}  // namespace
}  // namespace talvo
