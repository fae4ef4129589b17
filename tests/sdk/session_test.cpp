// A host's road from login to logout.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "host.h"
#include "support/files.h"
#include "support/received.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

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

// The example in C is a program of its own, which finds the services by the environment.
TEST(Session, FromAnApiKeyToConvertedSoundInC) {
  const Host host;
  const std::string storage = host.params.storage_dir, converted = storage + "/converted";
  const std::string command = "head -c 192000 /dev/zero | TALVO_API_KEY=key " TALVO_CONVERT_C " " + storage +
                              " " + host.params.models_dir + " >" + converted;
  EXPECT_EQ(std::system(command.c_str()), 0);
  EXPECT_GT(std::filesystem::file_size(converted), 0U);
  std::string names, log;
  for (const auto& file : std::filesystem::directory_iterator(storage + "/logs")) {
    names += file.path().filename();
    log += support::content_of(file.path());
  }
  EXPECT_THAT(names, AllOf(HasSubstr("TalvoSdk."), HasSubstr("talvo_engine_")));
  EXPECT_THAT(log, AllOf(HasSubstr("[INFO ]"), Not(HasSubstr("[WARN ]")), Not(HasSubstr("[warning]"))));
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
  const CallListEventData list = lists.Await(2).at(1);
  ASSERT_TRUE(list.result.success) << list.result.message;
  EXPECT_EQ(list.calls.at(0).call_id, "call-1");
  EXPECT_THAT(host.server.lines("GET /api/v1/calls/*"),
              ElementsAre("GET /api/v1/calls/history?groupId=G1&agentId=agent.one&pageSize=0"
                          "&callStatus=Completed"));
}

// Each login must reach the service that knows it, with all that the host has given.
TEST(Session, LogsInByAnyMeans) {
  Host host;
  support::Received<bool> prepared, logins;
  host.params.events.send_passcode_notify = [&](const auto& event) { prepared.Add(event.success); };
  host.params.events.installer_id_verify_notify = [&](const auto& event) {
    prepared.Add(event.result.success && event.idp_connection_string == "G1");
  };
  host.params.events.activation_notify = [&](const auto& event) { logins.Add(event.result.success); };
  auto sdk = host.CreateSdk();
  sdk->InstallerIdVerifyAsync("installer-1");
  sdk->SendEmailPasscodeAsync("agent.one@example.com");
  ASSERT_THAT(prepared.Await(2), ElementsAre(true, true));

  const std::string account = "POST /api/v1/app/endpoint/authenticate";
  const struct {
    std::string request;
    std::string told;
    std::function<void()> log_in;
  } means[] = {
      {account + "/email/verify-passcode", R"("code":"123456","force":true)",
       [&] { sdk->VerifyEmailPasscodeAsync("123456", true); }},
      {account, R"("groupId":"G1","userId":"agent.one","force":true)",
       [&] { sdk->ActivateUserAsync("G1", "agent.one", true); }},
      {account + "/auto-activation", R"("installerId":"installer-1","force":true)",
       [&] { sdk->AutoActivateUser(true); }},
      {"POST /oauth2/token", "code=c1&code_verifier=v1&audience=a1&redirect_uri=r1",
       [&] {
         sdk->OAuth2Authenticate({AuthenticationMechanism::Google, "c1", "v1", "a1", "r1"});
       }},
  };
  std::size_t count = 0;
  for (const auto& [request, told, log_in] : means) {
    SCOPED_TRACE(request);
    log_in();
    ASSERT_TRUE(logins.Await(++count).back());
    EXPECT_THAT(host.server.wait_for(request).body, HasSubstr(told));
    EXPECT_TRUE(sdk->DeactivateUser().success);
  }
  EXPECT_EQ(host.server.lines("POST /oauth2/token/revoke").size(), 1U) << "Google's sessions end there";
  EXPECT_EQ(sdk->CachedActivateUser().result.error_type, SdkErrorType::NO_CREDENTIALS);

  ASSERT_TRUE(sdk->ActivateUser("G1", "agent.one", false).result.success);
  sdk.reset();
  sdk = host.CreateSdk();
  EXPECT_TRUE(sdk->CachedActivateUser().result.success) << "the user never logged out";
}

// What an agent's desktop application does in a day. Each answer comes through the callback that belongs to
// it.
TEST(Session, AnswersADesktopApplication) {
  Host host;
  host.account.settings["hbFrequencyInSeconds"] = 1;
  host.account.serve(host.server);
  support::Received<std::string> answers;
  std::size_t expected = 0;
  const auto next = [&] { return answers.Await(++expected).back(); };
  AppSdkEvents& events = host.params.events;
  events.installer_id_verify_notify = [&](const auto& event) {
    answers.Add("verified " + event.installer_id);
  };
  events.send_passcode_notify = [&](const auto& event) {
    answers.Add(event.success ? "sent" : event.message);
  };
  events.activation_notify = [&](const auto& event) { answers.Add("hello " + event.user_info.first_name); };
  events.onboarding_notify = [&](const auto& event) {
    answers.Add(event.success ? "on board" : event.message);
  };
  events.call_insights_notify = [&](const auto& event) { answers.Add(event.insights->summary->text); };
  events.call_insights_update_notify = [&](const auto& call_id, const auto& insights) {
    answers.Add(insights ? "updated" : "not updated: " + call_id);
  };
  events.heartbeat_notify = [&](const auto& event) { answers.Add("time in " + event.settings.time_zone); };
  events.deactivation_notify = [&](const auto& event) {
    answers.Add(event.error_type == SdkErrorType::GROUP_MIGRATED ? "moved" : event.message);
  };

  const auto sdk = host.CreateSdk();
  sdk->InstallerIdVerifyAsync("installer-1");
  EXPECT_EQ(next(), "verified installer-1");
  sdk->SendEmailPasscodeAsync("agent.one@example.com");
  EXPECT_EQ(next(), "sent");
  sdk->VerifyEmailPasscodeAsync("123456", false);
  EXPECT_EQ(next(), "hello Ada");
  sdk->SubmitOnboardingFormAsync({.first_name = "Ada"});
  EXPECT_EQ(next(), "on board");
  EXPECT_THAT(host.server.wait_for("POST */leads").body, HasSubstr("Ada"));
  sdk->UpdatePreference({.key = "voice", .value = 1, .updated_by = "User"});
  EXPECT_NE(host.server.wait_for("POST */preferences").body.find("voice"), std::string::npos);
  sdk->GetCallInsightsAsync("call-1");
  EXPECT_EQ(next(), "The caller asked for a new password.");
  host.server.on("PATCH /api/v1/calls/*", loopback::Reply{.status = 500});
  sdk->UpdateCallInsightsAsync("call-1", {"wrong"});
  EXPECT_EQ(next(), "not updated: call-1");
  EXPECT_THAT(host.server.wait_for("PATCH *").body, HasSubstr("wrong"));
  host.account.settings["timezone"] = "Europe/Rome";
  host.account.settings["lastUpdatedAt"] = "2025-01-02T00:00:00Z";
  host.account.serve(host.server);
  EXPECT_EQ(next(), "time in Europe/Rome");
  host.server.on("GET */heartbeat",
                 loopback::Reply{.status = 400,
                                 .body = R"({"statusCode":400,"errorCode":"GROUP_MIGRATED","message":""})"});
  EXPECT_EQ(next(), "moved");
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
