// What a user may have, while the account service answers and while it doesn't.
#include <gtest/gtest.h>

#include "user/v3/test_fixture.h"

namespace talvo_sdk::user::v3 {
namespace {

using namespace std::chrono_literals;
using loopback::Reply;

TEST(EntitledModels, StayWhatTheyWereInThisLoginWhileTheServiceFails) {
  const std::string request = "POST /api/v1/groups/G1/get-entitled-models";
  const Reply down{.status = 503};
  const Reply none{.body = R"({"message":"","data":{"items":[]}})"};
  ConnectedClient client;
  client.account.settings["hbFrequencyInSeconds"] = 86'400;
  const auto models = [&] { return client.user.get_entitled_models_inner({"nc"}, kNeverStops); };

  ASSERT_TRUE(client.log_in());
  client.server.on(request, down);
  EXPECT_EQ(models().error(), UserError(UserError::ServerDown));
  client.account.serve(client.server);
  EXPECT_EQ(models().value().size(), 1);
  client.server.on(request, down, none, down);
  EXPECT_EQ(models().value().size(), 1);
  EXPECT_EQ(models().value().size(), 0);
  EXPECT_EQ(models().value().size(), 0);
  ASSERT_TRUE(client.log_out());

  ASSERT_TRUE(client.log_in());
  client.server.on(request, down);
  EXPECT_FALSE(models());
  client.account.serve(client.server);
  EXPECT_EQ(models().value().size(), 1);
  // The renewal of a token has to come first now, and nothing cuts that off.
  client.clock.advance(58min);
  client.server.on("POST /oauth2/uak/refresh", Reply{.hold = loopback::Gate()});
  auto silent = std::async(std::launch::async, models);
  ASSERT_TRUE(client.clock.await_sleeper(5s));
  client.clock.advance(5s);
  EXPECT_EQ(silent.get().value().size(), 1);
}

}  // namespace
}  // namespace talvo_sdk::user::v3
