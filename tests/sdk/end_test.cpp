// The SDK ends when the host lets go of it, whatever it is doing, and soon.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <optional>

#include "host.h"
#include "support/event.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using loopback::Gate;
using loopback::Reply;

struct Moment {
  std::string name;
  std::string request;  // that the services don't answer any more
  void (*begin)(ITalvoAppSdk& sdk);
};

class EndTest : public testing::TestWithParam<Moment> {};

TEST_P(EndTest, ComesWithinASecond) {
  Host host;
  host.account.settings["hbFrequencyInSeconds"] = 1;
  host.account.serve(host.server);
  auto sdk = host.CreateSdk();
  host.server.on(GetParam().request, Reply{.hold = Gate()});
  GetParam().begin(*sdk);
  host.server.wait_for(GetParam().request);
  const auto start = std::chrono::steady_clock::now();
  sdk.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
}

INSTANTIATE_TEST_SUITE_P(
    InTheMiddleOf, EndTest,
    testing::Values(Moment{"ALogin", "POST /api/v1/app/endpoint/authenticate",
                           [](ITalvoAppSdk& sdk) { sdk.ActivateUserAsync("G1", "agent.one", false); }},
                    Moment{"AHeartbeat", "GET /api/v1/app/groups/*/heartbeat",
                           [](ITalvoAppSdk& sdk) { EXPECT_TRUE(sdk.ActivateApiKey("key").success); }},
                    Moment{"ALogout", "POST /oauth2/uak/logout",
                           [](ITalvoAppSdk& sdk) {
                             EXPECT_TRUE(sdk.ActivateApiKey("key").success);
                             sdk.DeactivateUserAsync();
                           }}),
    [](const auto& moment) { return moment.param.name; });

// ---- The process ends first ------------------------------------------------------------------------------

// What a program's global variables hold, and destroy when it ends.
std::shared_ptr<ITalvoAppSdk> global_sdk;
std::unique_ptr<IAudioProcessor> global_processor;

// Programs that run in processes of their own. The services end with the host, before the process does.
class ProcessEndTest : public testing::Test {
 protected:
  ProcessEndTest() {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // These programs leave memory and threads behind on purpose.
    setenv("LSAN_OPTIONS", "detect_leaks=0", 1);
    const char* const options = getenv("TSAN_OPTIONS");
    setenv("TSAN_OPTIONS", ((options ? options : "") + std::string(" report_thread_leaks=0")).c_str(), 1);
  }

  static void CreateAndLogIn(const Host& host) {
    global_sdk = host.CreateSdk();
    if (!global_sdk->ActivateApiKey("key").success) std::exit(1);
    global_processor = global_sdk->CreateAudioProcessor(Host::LocalProcessor());
    if (!global_processor) std::exit(2);
  }
};

TEST_F(ProcessEndTest, WithGlobalPointers) {
  const auto program = [] {
    CreateAndLogIn(Host());
    std::exit(0);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST_F(ProcessEndTest, WithPointersThatNobodyDestroys) {
  const auto program = [] {
    CreateAndLogIn(Host());
    new std::shared_ptr(std::move(global_sdk));
    new std::unique_ptr(std::move(global_processor));
    std::exit(0);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST_F(ProcessEndTest, InsideACallback) {
  const auto program = [] {
    std::optional<Host> host(std::in_place);
    host->params.events.deactivation_notify = [&](const auto&) {
      host.reset();
      std::exit(0);
    };
    CreateAndLogIn(*host);
    global_sdk->DeactivateUserAsync();
    support::Event().wait();
    std::exit(3);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST_F(ProcessEndTest, WhenACallbackHasJustLetGo) {
  const auto program = [] {
    {
      Host host;
      support::Event dropped;
      host.params.events.deactivation_notify = [&](const auto&) {
        global_sdk.reset();
        dropped.set();
      };
      CreateAndLogIn(host);
      global_sdk->DeactivateUserAsync();
      dropped.wait();
    }
    std::exit(0);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace talvo
