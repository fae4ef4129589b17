// What the user service reports without the account of a user.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "user/service/test_fixture.h"

namespace talvo_sdk::user {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using types::enums::TelemetryEventType;

const std::string kPreLogin = "POST /api/v1/events/pre-login";

// A login may overtake the start on its way.
TEST(PreLogin, TakesTheStartAtAnyTimeAndTheRestWhileNobodyIsLoggedIn) {
  Host host;
  const auto report = [&](const std::string& when) {
    host.service.handle_telemetry_event(TelemetryEventType::ApplicationStart,
                                        R"({"data":{"username":"start )" + when + R"("}})", kNeverStops);
    host.service.handle_telemetry_event(
        TelemetryEventType::CustomEvent,
        R"({"name":"InstallSuccessEvent","properties":{"InstallerId":"installed )" + when + R"("}})",
        kNeverStops);
  };
  report("before");
  ASSERT_TRUE(host.log_in());
  report("during");
  ASSERT_TRUE(host.log_out());
  report("after");
  EXPECT_THAT(host.delivered(kPreLogin),
              ElementsAre(HasSubstr("start before"), HasSubstr("installed before"), HasSubstr("start during"),
                          HasSubstr("start after"), HasSubstr("installed after")));
}

TEST(PreLogin, NamesTheProductOfTheLastLoginInTheExit) {
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"noise_cancellation", "accent_translation"}, "AT"}, {{"noise_cancellation"}, "NC"}, {{}, "Unknown"}};
  for (const auto& [features, product] : cases) {
    Host host;
    ASSERT_TRUE(host.log_in() && host.log_out());
    host.account.features.erase("noise_cancellation");
    for (const std::string& feature : features) {
      host.account.features[feature] = {{"metadata", nlohmann::json::object()}};
    }
    host.account.serve(host.server);
    ASSERT_TRUE(host.log_in());

    host.delivery.begin_end();
    host.service.handle_shutdown(kNeverStops);
    const auto values =
        fmt::format(R"("modelType":"{0}","productType":"{0}","terminateReason":"shutdown")", product);
    EXPECT_THAT(host.delivered(kPreLogin),
                ElementsAre(AllOf(HasSubstr("application_exit"), HasSubstr(values))));
  }
}

TEST(PreLogin, SendsTheExitAfterALoginThatWasUnderWayHasEnded) {
  Host host;
  const std::string authenticate = "POST /api/v1/app/endpoint/authenticate";
  host.server.on(authenticate, loopback::Reply{.hold = loopback::Gate()});
  const std::jthread login([&] { EXPECT_FALSE(host.log_in()); });
  host.server.wait_for(authenticate);
  host.service.handle_shutdown(kNeverStops);
  EXPECT_THAT(host.events(), ElementsAre("Activate false"));
  EXPECT_THAT(host.delivered(kPreLogin), ElementsAre(HasSubstr("application_exit")));
}

}  // namespace
}  // namespace talvo_sdk::user
