// When an access token is renewed, by which means, and what becomes of everyone who needs it meanwhile.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "user/v3/test_fixture.h"

namespace talvo_sdk::user::v3 {
namespace {

using namespace std::chrono_literals;
using loopback::Gate;
using loopback::Reply;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using types::enums::AuthenticationMechanism;

const std::string kRefresh = "POST /oauth2/uak/refresh";

// No heartbeat comes in between.
struct QuietClient : ConnectedClient {
  QuietClient() { account.settings["hbFrequencyInSeconds"] = 86'400; }
};

TEST(AccessToken, IsRenewedWhenLessThanFiveMinutesAreLeft) {
  for (const auto& [left, renewals] : {std::pair(200s, 1), {299s, 1}, {300s, 0}, {400s, 0}}) {
    QuietClient client;
    client.account.access_token = client.token(left);
    client.account.renewed_access_token = client.token(1h);
    ASSERT_TRUE(client.log_in());
    ASSERT_THAT(client.server.requests(kRefresh), SizeIs(renewals)) << left.count();
    for (const loopback::Request& renewal : client.server.requests(kRefresh)) {
      EXPECT_EQ(renewal.body, R"({"refresh_token":"r1"})");
    }
    const std::string token =
        renewals > 0 ? client.account.renewed_access_token : client.account.access_token;
    for (const loopback::Request& get : client.server.requests("GET *")) {
      EXPECT_EQ(get.header("Authorization"), "Bearer " + token);
    }
  }
}

// The token is good for an hour by the service's clock, which this machine's needn't follow. The second login is
// that of another SDK of this process, with the stored credential.
TEST(AccessToken, IsRenewedInTimeWhateverTheClockSays) {
  const struct {
    std::chrono::seconds ahead;
    std::chrono::seconds set_right_after;  // 0: never
    std::chrono::seconds age;
    std::size_t renewals;
  } cases[] = {
      {-10min, 0min, 54min, 0},   // slow
      {-10min, 0min, 56min, 1},   // slow
      {-10min, 20min, 40min, 0},  // slow, then set right
      {-24h, 20min, 21min, 1},    // likewise: early, but once
      {10min, 0min, 40min, 0},    // fast
      {10min, 20min, 54min, 0},   // fast, then set right
      {10min, 20min, 56min, 1},   // fast, then set right
  };
  for (const auto& [ahead, set_right_after, age, renewals] : cases) {
    QuietClient client;
    client.account.access_token = client.token(1h);
    client.clock.set_wall(client.clock.wall_now() + ahead);
    ASSERT_TRUE(client.log_in());
    client.clock.advance(set_right_after);
    if (set_right_after > 0s) client.clock.set_wall(client.clock.wall_now() - ahead);
    client.clock.advance(age - set_right_after);
    client.account.renewed_access_token = client.token(2h);
    client.account.serve(client.server);
    UserV3 other(client.runtime, types::enums::Environment::Staging, client.services(), client.system_info,
                 messaging::Sender(client.queue), client.state_manager, client.producer_setup, {});
    EXPECT_TRUE(other.cached_activate_user_inner(kNeverStops));
    EXPECT_THAT(client.server.requests(kRefresh), SizeIs(renewals)) << ahead.count() << " " << age.count();
    client.runtime.shut_down();
  }
}

TEST(AccessToken, IsRenewedAsTheUserLoggedIn) {
  QuietClient client;
  client.account.access_token = client.token(200s);
  client.account.serve(client.server);
  const types::structs::OAuth2Config google{.mechanism = AuthenticationMechanism::Google};
  ASSERT_TRUE(client.user.oauth2_authenticate_inner(google, kNeverStops));
  EXPECT_EQ(client.server.requests("POST /oauth2/token").back().body,
            "client_id=talvo-app&grant_type=refresh_token&"
            "scope=openid%2Bprofile%2Bemail%2Boffline_access&refresh_token=r1");
  ASSERT_TRUE(client.log_out());

  // With an API key it is another login.
  client.account.serve(client.server);
  ASSERT_TRUE(client.user.activate_api_key_inner("K", kNeverStops));
  const std::string login = "POST /oauth2/api-key/login";
  ASSERT_THAT(client.server.requests(login), SizeIs(2));
  EXPECT_EQ(client.server.requests(login).back().body, R"({"api_key":"K"})");
}

// Others renew the token too, and share what comes of it. So each reply has a client of its own.
UserError failure_of_key_renewal(QuietClient& client, const Reply& reply) {
  EXPECT_TRUE(client.user.activate_api_key_inner("K", kNeverStops));
  client.server.on("POST /oauth2/api-key/login", reply);
  client.clock.advance(1h);
  return client.user.get_access_token(kNeverStops).error();
}

// The heartbeat ends the session of a key that is refused, so an outage must not look like that.
TEST(AccessToken, NeedsAnotherLoginOnlyWhenTheApiKeyIsRefused) {
  const UserError unexplained(UserError::UnknownError, "Unrecognized OAuth2 error: ");
  const std::pair<Reply, UserError> cases[] = {
      {{.status = 503}, UserError::ServerDown},
      {{.status = 503, .body = R"({"status":503,"error":"Service Unavailable"})"}, UserError::ServerDown},
      {{.status = 0}, UserError::ServerUnreachable},
      {{.status = 429}, {UserError::UnknownError, "Too Many Requests"}},
      {{.status = 404}, UserError::InvalidCredentials},
      {{.status = 404, .body = R"({"status":404,"error":"Not Found"})"}, unexplained},
      {{.status = 404, .body = R"({"statusCode":404,"errorCode":"NOT_FOUND","message":""})"},
       {UserError::AuthenticationRequired, "Invalid Credentials"}},
      {{.status = 403}, {UserError::AuthenticationRequired, UserError(UserError::SessionExists).text()}},
      {{.status = 401}, {UserError::AuthenticationRequired, UserError(UserError::SessionExpired).text()}},
  };
  for (const auto& [reply, error] : cases) {
    QuietClient client;
    EXPECT_EQ(failure_of_key_renewal(client, reply), error) << reply.status << reply.body;
  }

  QuietClient client;
  const std::string cut = "Request failed: error decoding response body for url (" +
                          client.server.url("/oauth2/api-key/login") + ")";
  EXPECT_EQ(failure_of_key_renewal(client, {.body = "{}", .cut_after = 1}),
            UserError(UserError::UnknownError, cut));
}

// SDKs of one process share the stored credential, but each knows only the API key of its own logins.
TEST(AccessToken, IsNeverRenewedWithTheKeyOfAnotherUser) {
  QuietClient client;
  ASSERT_TRUE(client.user.activate_api_key_inner("first", kNeverStops));
  ASSERT_TRUE(client.log_out());
  UserV3 other(client.runtime, types::enums::Environment::Staging, client.services(), client.system_info,
               messaging::Sender(client.queue), client.state_manager, client.producer_setup, {});
  ASSERT_TRUE(other.activate_api_key_inner("second", kNeverStops));

  ASSERT_TRUE(client.user.cached_activate_user_inner(kNeverStops));
  client.clock.advance(1h);
  const auto token = client.user.get_access_token(kNeverStops);
  client.runtime.shut_down();
  const auto logins = client.server.requests("POST /oauth2/api-key/login");
  const auto is_first = [](const loopback::Request& login) { return login.body == R"({"api_key":"first"})"; };
  EXPECT_EQ(std::ranges::count_if(logins, is_first), 1) << "the other SDK's heartbeat may renew with its own";
  ASSERT_FALSE(token);
  EXPECT_EQ(token.error().kind, UserError::AuthenticationRequired);
}

TEST(AccessToken, StaysWhenTheRenewalFails) {
  QuietClient client;
  client.account.access_token = client.token(400s);
  ASSERT_TRUE(client.log_in());
  client.clock.advance(200s);
  client.server.on(kRefresh, Reply{.status = 503}, Reply{.body = R"({"access_token":"opaque"})"});
  EXPECT_EQ(client.user.get_access_token(kNeverStops).error(), UserError(UserError::ServerDown));
  EXPECT_EQ(client.user.get_access_token(kNeverStops).error().kind, UserError::UnknownError);
  client.clock.advance(-200s);
  EXPECT_EQ(client.user.get_access_token(kNeverStops), client.account.access_token);
}

TEST(AccessToken, EndsTheSessionWithTheRefreshToken) {
  QuietClient client;
  client.account.refresh_token_expires_at = "2098-01-01T00:00:00Z";
  ASSERT_TRUE(client.log_in());
  const std::size_t sent = client.server.requests().size();
  client.clock.set_wall(std::chrono::sys_days(std::chrono::year(2098) / 1 / 1));
  EXPECT_EQ(client.user.get_access_token(kNeverStops).error(), UserError(UserError::TokenExpired));
  EXPECT_THAT(client.take_messages(),
              ElementsAre(R"(ShouldDeactivate { error: "Token has expired, re-authentication required" })"));
  EXPECT_THAT(client.server.requests(), SizeIs(sent));
}

// A lost reply to a renewal is enough: the service then takes the old refresh token for a stolen one.
TEST(AccessToken, EndsTheSessionWhenTheRefreshTokenIsRefused) {
  const std::pair<std::string, std::string> cases[] = {
      {R"({"statusCode":401,"errorCode":"TOKEN_FAMILY_REVOKED","message":""})",
       "Token has expired, re-authentication required"},
      {R"({"error":"invalid_grant"})", "Invalid Grant"},
      {R"({"statusCode":400,"errorCode":"USER_DISABLED","message":""})", "User Disabled"},
      {R"({"error":"access_denied"})", "Unknown error:'Unrecognized OAuth2 error: ' occurred"},
      {"", "User Disabled"},
  };
  for (const auto& [refusal, reason] : cases) {
    QuietClient client;
    ASSERT_TRUE(client.log_in());
    client.clock.advance(1h);
    client.server.on(kRefresh, Reply{.status = 400, .body = refusal});
    EXPECT_EQ(client.user.get_access_token(kNeverStops).error().text(), reason);
    EXPECT_THAT(client.take_messages(), ElementsAre("ShouldDeactivate { error: \"" + reason + "\" }"));

    // During a login there is no session yet. The logout would stop the login of the same user with the older
    // service, which comes next.
    client.user.set_is_activated(false);
    EXPECT_EQ(client.user.cached_activate_user_inner(kNeverStops).error().text(), reason);
    EXPECT_THAT(client.take_messages(), IsEmpty());
  }
}

TEST(AccessToken, MayFailToBeRenewedWithoutEndingTheSession) {
  const Reply replies[] = {
      {.status = 400, .body = R"({"error":"temporarily_unavailable"})"},
      {.status = 400, .body = R"({"error":"server_error"})"},
      {.status = 408},
      {.status = 429, .body = R"({"error":"slow_down"})"},
      {.status = 400, .body = R"({"status":400,"error":"Bad Request"})"},  // of a gateway, as all that follow
      {.status = 403, .body = R"({"message":"Forbidden"})"},
      {.status = 403, .body = "RBAC: access denied"},
      {.status = 401, .body = "<html>Sign in</html>"},
  };
  for (const Reply& reply : replies) {
    QuietClient client;
    ASSERT_TRUE(client.log_in());
    client.clock.advance(1h);
    client.server.on(kRefresh, reply);
    EXPECT_FALSE(client.user.get_access_token(kNeverStops));
    EXPECT_THAT(client.take_messages(), IsEmpty()) << reply.status << reply.body;
  }
}

TEST(AccessToken, IsRenewedOnceForEveryone) {
  QuietClient client;
  client.account.access_token = client.token(400s);
  client.account.renewed_access_token = client.token(1h);
  ASSERT_TRUE(client.log_in());
  client.clock.advance(200s);

  Gate gate;
  client.server.on(kRefresh, Reply{.body = renewal(client.account.renewed_access_token, "r2"), .hold = gate});
  std::stop_source stop;
  std::vector<std::future<Expected<std::string, UserError>>> callers;
  for (int i = 0; i < 10; ++i) {
    callers.push_back(std::async([&] { return client.user.get_access_token(stop.get_token()); }));
  }
  client.server.wait_for(kRefresh);
  // Meanwhile nobody else has to wait, and nobody cuts it off: the old refresh token is void by now.
  EXPECT_TRUE(client.user.installer_id_verify_inner("i", kNeverStops));
  stop.request_stop();
  gate.open();
  for (auto& caller : callers) EXPECT_EQ(caller.get(), client.account.renewed_access_token);
  EXPECT_THAT(client.server.requests(kRefresh), SizeIs(1));
  EXPECT_THAT(client.take_messages(), SizeIs(1));  // the dashboard's new authorisation
}

// Otherwise the last one in the line, and a logout behind it, would wait for one time-out after another.
TEST(AccessToken, FailsForEveryoneWhoWaitedForIt) {
  QuietClient client;
  client.account.access_token = client.token(400s);
  ASSERT_TRUE(client.log_in());
  client.clock.advance(200s);
  Gate gate;
  client.server.on(kRefresh, Reply{.status = 503, .hold = gate});
  constexpr std::size_t kCallers = 10;
  std::vector<std::future<Expected<std::string, UserError>>> callers;
  for (std::size_t i = 0; i < kCallers; ++i) {
    callers.push_back(std::async([&] { return client.user.get_access_token(kNeverStops); }));
  }
  EXPECT_ANY_THROW(client.server.wait_for(kRefresh, 2, 100ms)) << "two at a time";
  gate.open();
  for (auto& caller : callers) EXPECT_EQ(caller.get().error(), UserError(UserError::ServerDown));
  // Only who came late has tried again.
  EXPECT_THAT(client.server.requests(kRefresh), SizeIs(testing::Lt(kCallers)));
}

// Each renewal voids the refresh token that it was made with. One that is made twice or gets lost ends this.
TEST(AccessToken, KeepsASessionAliveForDays) {
  constexpr int kHours = 48;
  ConnectedClient client;
  client.account.settings["hbFrequencyInSeconds"] = 1800;
  client.account.access_token = client.token(1h);
  ASSERT_TRUE(client.log_in());
  int renewals = 0;
  client.server.on(kRefresh, [&](const loopback::Request& request) {
    if (request.body != fmt::format(R"({{"refresh_token":"r{}"}})", ++renewals)) return Reply{.status = 400};
    return Reply{.body = renewal(client.token(1h), fmt::format("r{}", renewals + 1))};
  });
  for (int beat = 0; beat < 2 * kHours; ++beat) {
    ASSERT_TRUE(client.clock.await_sleeper(30min));
    client.clock.advance(30min);
    ASSERT_TRUE(client.user.get_access_token(kNeverStops));  // beside the heartbeat
  }
  ASSERT_TRUE(client.clock.await_sleeper(30min));
  EXPECT_THAT(client.server.requests(kRefresh), SizeIs(kHours));
  const std::string healthy = "HealthCheck { data: HealthCheckEventData { heartbeat_succeeded: true } }";
  EXPECT_THAT(client.take_messages(),
              testing::Each(testing::AnyOf(healthy, testing::StartsWith("PortalAuth"))));
}

TEST(AccessToken, GivesWayToTheEndOfTheProcess) {
  ConnectedClient client;
  client.account.access_token = client.token(400s);
  ASSERT_TRUE(client.log_in());
  client.server.on(kRefresh, Reply{.hold = Gate()});
  client.clock.advance(120s);  // to the heartbeat, which needs another token
  client.server.wait_for(kRefresh);
  auto caller = std::async([&] { return client.user.get_access_token(kNeverStops); });
  client.runtime.shut_down();
  EXPECT_EQ(caller.wait_for(10s), std::future_status::ready);
  EXPECT_FALSE(caller.get());
  EXPECT_THAT(client.take_messages(), IsEmpty());
}

}  // namespace
}  // namespace talvo_sdk::user::v3
