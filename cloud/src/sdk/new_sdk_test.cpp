// How the engine half starts the cloud half, and both write one log.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "bridge/talvo_sdk.h"
#include "loopback/demo_account.h"
#include "support/fake_engine_end.h"
#include "support/log_of.h"

namespace talvo_sdk::xlink {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(NewSdk, StartsAndTellsTheLog) {
  const std::string log = support::log_of([] {
    const support::TemporaryDirectory directory;
    const auto sdk =
        new_sdk({.env = 7, .logs_dir = directory.path() / "logs", .config_dir = directory.path()});
    ASSERT_TRUE(sdk) << sdk.error();
    xlink::log(LogLevel(4), "x{}y");
    xlink::log(LogLevel(2), "i");
    xlink::log(LogLevel(9), "no such level");
    (*sdk)->publish_transcripts(R"([{"text":"john"}])");
    EXPECT_EQ((*sdk)->get_proxy_for_url("https://example.com"), "");
    EXPECT_EQ((*sdk)->get_access_token(), "");
  });
  EXPECT_THAT(log, HasSubstr("] [INFO ] TalvoSDK: Creating SDK instance (env=Production)\n"));
  EXPECT_THAT(log, HasSubstr("] [INFO ] SdkImpl: Initializing with version:'" TALVO_VERSION
                             "' env:'Production' logs_dir:'/"));
  EXPECT_THAT(log, HasSubstr("] [ERROR] x{}y\n"));
  EXPECT_THAT(log, HasSubstr("] [INFO ] i\n"));
  EXPECT_THAT(log, HasSubstr("] [ERROR] no such level\n"));
  EXPECT_THAT(log, HasSubstr("TranscriptPublish"));
  EXPECT_THAT(log, Not(HasSubstr("john")));
}

TEST(NewSdk, KeepsTheLogUntilTheLastOneEnds) {
  const std::string log = support::log_of([] {
    const support::TemporaryDirectory directory;
    const SdkInitConfig config{.logs_dir = directory.path(), .config_dir = directory.path()};
    auto first = new_sdk(config).value();
    new_sdk(config).value().reset();
    xlink::log(LogLevel::Info, "one is left");
    first.reset();
    xlink::log(LogLevel::Info, "none is left");
  });
  EXPECT_THAT(log, HasSubstr("one is left"));
  EXPECT_THAT(log, Not(HasSubstr("none is left")));
}

TEST(NewSdk, LogsAUserInAndOut) {
  const std::string log = support::log_of([] {
    loopback::Server server;
    loopback::DemoAccount account;
    account.refresh_token = "SECRET";
    account.serve(server);
    setenv("TALVO_SERVICES", server.services_file().c_str(), 1);
    const support::TemporaryDirectory directory;
    support::FakeEngine engine;
    const auto sdk = new_sdk({.logs_dir = directory.path(), .config_dir = directory.path()}).value();
    sdk->set_event_callback(engine.callback());

    sdk->activate_user("G1", "agent.one", false);
    ASSERT_TRUE(engine.events.AwaitValue("activation_event_notify true"));
    EXPECT_EQ(sdk->get_portal_version(), 2);
    EXPECT_NE(sdk->get_access_token(), "");
    sdk->deactivate_user();
    EXPECT_TRUE(engine.events.AwaitValue(
        "deactivation_event_notify Unknown error:'User initiated deactivation' occurred"));
  });
  EXPECT_THAT(log, HasSubstr("Got message Activate"));
  EXPECT_THAT(log, Not(HasSubstr("SECRET")));
}

TEST(NewSdk, TellsWhyItCannotStart) {
  setenv("TALVO_SERVICES", "/nowhere.json", 1);
  const auto sdk = new_sdk({});
  unsetenv("TALVO_SERVICES");
  ASSERT_FALSE(sdk);
  EXPECT_THAT(sdk.error(), HasSubstr("/nowhere.json"));
}

}  // namespace
}  // namespace talvo_sdk::xlink
