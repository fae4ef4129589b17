// What a user may have, while the account service answers and while it doesn't.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "user/v3/test_fixture.h"

namespace talvo_sdk::user::v3 {
namespace {

using namespace std::chrono_literals;
using loopback::Reply;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

const std::string kEntitledModels = "POST /api/v1/groups/G1/get-entitled-models";

TEST(EntitledModels, StayWhatTheyWereInThisLoginWhileTheServiceFails) {
  const Reply down{.status = 503};
  const Reply none{.body = R"({"message":"","data":{"items":[]}})"};
  ConnectedClient client;
  client.account.settings["hbFrequencyInSeconds"] = 86'400;
  const auto models = [&] { return client.user.get_entitled_models_inner({"nc"}, kNeverStops); };

  ASSERT_TRUE(client.log_in());
  client.server.on(kEntitledModels, down);
  EXPECT_EQ(models().error(), UserError(UserError::ServerDown));
  client.account.serve(client.server);
  EXPECT_EQ(models().value().size(), 1);
  client.server.on(kEntitledModels, down, none, down);
  EXPECT_EQ(models().value().size(), 1);
  EXPECT_EQ(models().value().size(), 0);
  EXPECT_EQ(models().value().size(), 0);
  ASSERT_TRUE(client.log_out());

  ASSERT_TRUE(client.log_in());
  client.server.on(kEntitledModels, down);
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

TEST(EntitledModels, AreRefusedWithTheUser) {
  const struct {
    int status;
    std::string body;
    bool holds;          // the last answer
    std::string reason;  // for which the session ends
  } cases[] = {
      {503, "", true, ""},
      {404, "", true, ""},                                                             // of a gateway
      {403, "<html>Blocked</html>", true, ""},                                         // likewise
      {403, R"({"message":"Forbidden"})", true, ""},                                   // likewise
      {400, "", true, ""},                                                             // who knows
      {404, R"({"statusCode":404,"errorCode":"NOT_FOUND","message":""})", false, ""},  // perhaps the model
      {400, R"({"statusCode":400,"errorCode":"USER_DISABLED","message":""})", false, "User Disabled"},
      {401, R"({"error":"invalid_token"})", false, ""},  // the next heartbeat has it renewed
      {401, "", false, "Your session has expired"},
  };
  for (const auto& [status, body, holds, reason] : cases) {
    ConnectedClient client;
    ASSERT_TRUE(client.log_in());
    ASSERT_TRUE(client.user.get_entitled_models_inner({"nc"}, kNeverStops));
    client.server.on(kEntitledModels, Reply{.status = status, .body = body});
    EXPECT_EQ(client.user.get_entitled_models_inner({"nc"}, kNeverStops).has_value(), holds)
        << status << body;
    const auto messages = client.take_messages();
    EXPECT_EQ(messages.size(), reason.empty() ? 0 : 1) << status << body;
    EXPECT_THAT(messages, testing::Each(HasSubstr("ShouldDeactivate { error: \"" + reason)));
  }
}

// A call may be about to begin, so the token is renewed at once.
TEST(EntitledModels, ComeThoughTheServiceFindsTheTokenExpired) {
  ConnectedClient client;
  ASSERT_TRUE(client.log_in());
  ASSERT_TRUE(client.user.get_entitled_models_inner({"nc"}, kNeverStops));
  const Reply expired{.status = 401,
                      .body = R"({"statusCode":401,"errorCode":"TOKEN_EXPIRED","message":""})"};
  client.server.on(kEntitledModels, expired, Reply{.body = R"({"message":"","data":{"items":[]}})"}, expired);
  const auto models = [&] { return client.user.get_entitled_models_inner({"nc"}, kNeverStops); };
  const auto renewed = models();
  ASSERT_TRUE(renewed);
  EXPECT_THAT(*renewed, IsEmpty());
  EXPECT_EQ(client.server.requests("POST /oauth2/uak/refresh").size(), 1);
  (void)models();
  EXPECT_EQ(client.server.requests("POST /oauth2/uak/refresh").size(), 2) << "no more than once each time";
}

// The service has the question when this returns, and refuses it when the gate opens.
auto ask_and_be_refused(ConnectedClient& client, const loopback::Gate& gate) {
  client.server.on(kEntitledModels, Reply{.status = 401, .hold = gate});
  auto question = std::async(
      std::launch::async, [&client] { return client.user.get_entitled_models_inner({"nc"}, kNeverStops); });
  client.server.wait_for(kEntitledModels);
  return question;
}

TEST(EntitledModels, EndNoSessionForATokenThatHasBeenRenewedMeanwhile) {
  ConnectedClient client;
  client.account.renewed_access_token = client.token(2h);
  ASSERT_TRUE(client.log_in());
  loopback::Gate gate;
  auto late = ask_and_be_refused(client, gate);
  client.clock.set_wall(client.clock.wall_now() + 58min);
  ASSERT_TRUE(client.user.get_access_token(kNeverStops));
  gate.open();
  EXPECT_FALSE(late.get());
  EXPECT_THAT(client.take_messages(), ElementsAre(testing::StartsWith("PortalAuthUpdate")));
}

TEST(EntitledModels, EndNoLaterSessionWithALateRefusal) {
  ConnectedClient client;
  ASSERT_TRUE(client.log_in());
  loopback::Gate gate;
  auto late = ask_and_be_refused(client, gate);
  ASSERT_TRUE(client.log_out());
  ASSERT_TRUE(client.log_in());
  gate.open();
  EXPECT_FALSE(late.get());
  EXPECT_THAT(client.take_messages(), IsEmpty());
}

}  // namespace
}  // namespace talvo_sdk::user::v3
