// The SDK ends when the host lets go of it, whatever it is doing, and soon.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "host.h"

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

}  // namespace
}  // namespace talvo
