// The heartbeat of a logged-in user: its beat, what it fetches, and how it ends a session.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "user/v3/test_fixture.h"

namespace talvo_sdk::user::v3 {
namespace {

using namespace std::chrono_literals;
using loopback::DemoAccount;
using loopback::Reply;
using messaging::Messages;
using support::next_message;
using testing::Contains;
using testing::ElementsAre;
using testing::IsSupersetOf;
using testing::Not;
using testing::StartsWith;

const std::string kHeartbeat = "GET /api/v1/app/groups/g1/endpoint/e1/heartbeat";
const std::string kRenewal = "POST /oauth2/uak/refresh";

struct BeatingClient : ConnectedClient {
  explicit BeatingClient(const std::string& refresh_token = "r1") : ConnectedClient(DemoAccount("e1", "g1")) {
    account.refresh_token = refresh_token;
    account.settings["hbFrequencyInSeconds"] = 3;
    EXPECT_TRUE(log_in());
    lines();
  }

  // Lets the next heartbeat run to its end. None may be due when the worker for telemetry looks again, every ten
  // seconds: it would be taken for the heartbeat.
  void beat() {
    ASSERT_TRUE(clock.await_sleeper(3s));
    clock.advance(3s);
    ASSERT_TRUE(clock.await_sleeper(3s));
  }

  // The requests since the last look.
  std::vector<std::string> lines() {
    std::vector<std::string> all = server.lines();
    all.erase(all.begin(), all.begin() + static_cast<std::ptrdiff_t>(seen_));
    seen_ += all.size();
    return all;
  }

 private:
  std::size_t seen_ = 0;
};

// A session without one would end in the middle of a call.
TEST(Heartbeat, BelongsToEveryLogin) {
  ConnectedClient client;
  // As when the system has no thread left.
  client.state_manager.on_restart = [&] { client.runtime.request_stop(); };
  const auto login = client.log_in();
  ASSERT_FALSE(login);
  EXPECT_EQ(login.error().text(), "Unknown error:'No thread for the heartbeat' occurred");
  EXPECT_THAT(client.state_manager.calls(), IsSupersetOf({"logged out", "stop workers"}));
}

TEST(Heartbeat, FetchesOnlyWhatHasChanged) {
  BeatingClient client;
  for (int i = 0; i < 3; ++i) {
    client.beat();
    EXPECT_THAT(client.lines(), ElementsAre(kHeartbeat));
    EXPECT_THAT(client.take_messages(),
                ElementsAre("HealthCheck { data: HealthCheckEventData { heartbeat_succeeded: true } }"));
  }

  client.account.settings["lastUpdatedAt"] = "2025-01-01T00:00:00.001Z";
  client.account.group_name = "North";
  client.account.serve(client.server);
  client.beat();
  EXPECT_THAT(client.lines(), ElementsAre(kHeartbeat, "GET /api/v1/app/groups/g1/entitlements"));
  EXPECT_TRUE(next_message<Messages::HealthCheck>(*client.queue));
  EXPECT_TRUE(next_message<Messages::PortalAuthUpdate>(*client.queue));
  const auto news = next_message<Messages::HeartBeat>(*client.queue);
  ASSERT_TRUE(news);
  EXPECT_EQ(news->data.group.name, "North");
  EXPECT_EQ(news->data.settings.outbound_requested_synthesis_state, std::nullopt);

  // Into another group, whose entitlements hold from now on.
  DemoAccount moved("e1", "g2");
  moved.details["lastUpdatedAt"] = "2025-01-02T00:00:00Z";
  moved.features["lastUpdatedAt"] = "2025-01-02T00:00:00Z";
  moved.serve(client.server);
  const std::string stamps = R"({"message":"","data":{"groupFeaturesLastUpdatedAt":"2025-01-02T00:00:00Z",
      "groupSettingsLastUpdatedAt":"2025-01-01T00:00:00Z","endpointDetailsLastUpdatedAt":"2025-01-02T00:00:00Z"}})";
  client.server.on(kHeartbeat, Reply{.body = stamps});
  client.beat();
  client.beat();
  EXPECT_THAT(client.lines(),
              ElementsAre(kHeartbeat, "GET /api/v2/app/endpoint/e1", "GET /api/v1/app/groups/g2/entitlements",
                          "GET /api/v1/app/groups/g2/endpoint/e1/heartbeat"));
}

TEST(Heartbeat, EndsTheSessionWhenItCantGoOnAndInDoubtHasTheTokenRenewed) {
  BeatingClient client;
  const auto code = [](const std::string& code) {
    return R"({"statusCode":400,"errorCode":")" + code + R"(","message":"sign in"})";
  };
  const std::string in_doubt = "-";
  const struct {
    int status;
    std::string body;
    std::string reason;  // of the end; empty: the session goes on
  } cases[] = {
      {401, "", "Your session has expired, sign in again"},
      {400, code("AUTHENTICATION_REQUIRED"), "sign in"},
      {400, code("GROUP_MIGRATED"), "User Group Has Changed"},
      {400, code("USER_DISABLED"), "User Disabled"},
      {403, "", in_doubt},
      {403, R"({"message":"Forbidden"})", in_doubt},
      {400, "RBAC: access denied", in_doubt},
      {401, R"({"status":401,"error":"Unauthorized"})", in_doubt},
      {404, code("NOT_FOUND"), in_doubt},
      {400, code("SERVER_ERROR"), ""},
      {404, "", ""},
      {401, "\n<!DOCTYPE html>", ""},  // of a gateway
      {403, "<html>Blocked</html>", ""},
      {429, "", ""},
      {503, code("USER_DISABLED"), ""},
      {200, "{}", ""},
  };
  for (const auto& [status, body, reason] : cases) {
    client.account.serve(client.server);
    client.beat();
    client.take_messages();
    client.lines();
    client.server.on(kHeartbeat, Reply{.status = status, .body = body});
    client.beat();
    const auto health = next_message<Messages::HealthCheck>(*client.queue);
    ASSERT_TRUE(health);
    EXPECT_FALSE(health->data.heartbeat_succeeded);
    if (reason == in_doubt) {
      EXPECT_THAT(client.lines(), ElementsAre(kHeartbeat, kRenewal)) << status << body;
      EXPECT_THAT(client.take_messages(), ElementsAre(StartsWith("PortalAuthUpdate")));
    } else {
      EXPECT_THAT(client.lines(), ElementsAre(kHeartbeat)) << status << body;
      const std::string end = "ShouldDeactivate { error: \"" + reason + "\" }";
      EXPECT_EQ(client.take_messages(), std::vector<std::string>(reason.empty() ? 0 : 1, end));
    }
  }
}

// Heartbeats may be refused for hours. Each renewal voids the refresh token, and its reply may get lost.
TEST(Heartbeat, HasTheTokenRenewedOnceInARowOfRefusals) {
  const struct {
    std::string refresh_token;
    int renewal;  // its status
    std::size_t renewals;
    bool ends;
  } cases[] = {{"r1", 200, 1, false}, {"r1", 503, 3, false}, {"r1", 400, 1, true}, {"", 200, 0, false}};
  for (const auto& [refresh_token, renewal, renewals, ends] : cases) {
    BeatingClient client(refresh_token);
    client.server.on(kHeartbeat, Reply{.status = 403});
    if (renewal != 200) client.server.on(kRenewal, Reply{.status = renewal});
    for (int i = 0; i < 3; ++i) client.beat();
    EXPECT_EQ(client.server.requests(kRenewal).size(), renewals) << renewal;
    const bool has_ended = testing::Value(client.take_messages(), Contains(StartsWith("ShouldDeactivate")));
    EXPECT_EQ(has_ended, ends) << renewal;
    EXPECT_TRUE(client.user.get_access_token(kNeverStops)) << "the old one still holds";
  }
}

TEST(Heartbeat, HasATokenRenewedThatTheServiceFindsExpired) {
  BeatingClient client;
  const std::string expired = R"({"statusCode":401,"errorCode":"TOKEN_EXPIRED","message":""})";
  client.server.on(kHeartbeat, Reply{.status = 401, .body = expired});
  client.beat();
  client.beat();
  EXPECT_THAT(client.lines(), ElementsAre(kHeartbeat, kRenewal, kHeartbeat));
  EXPECT_THAT(client.take_messages(), Not(Contains(StartsWith("ShouldDeactivate"))));
}

TEST(Heartbeat, ComesEveryTwoMinutesWhenTheGroupSaysNothing) {
  ConnectedClient client;
  client.account.settings["hbFrequencyInSeconds"] = 0;
  ASSERT_TRUE(client.log_in());
  EXPECT_TRUE(client.clock.await_sleeper(120s));
}

}  // namespace
}  // namespace talvo_sdk::user::v3
