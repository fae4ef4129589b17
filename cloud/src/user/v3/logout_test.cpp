// The logout at every moment of a session. Nothing of the former user may reach the next one.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "user/v3/test_fixture.h"

namespace talvo_sdk::user::v3 {
namespace {

using namespace std::chrono_literals;
using loopback::DemoAccount;
using loopback::Gate;
using loopback::Reply;
using messaging::Messages;
using support::next_message;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Logs out at chosen moments of a session and checks what the host is told, what the state manager
// ends up with and what reaches the identity service. To force a race, a Gate holds back a reply:
// the test waits until the server has the request, logs out, and opens the gate later, often after
// another user has logged in. Messages and calls of the login are drained first wherever a list is
// compared exactly.
const std::string kHeartbeat = "GET /api/v1/app/groups/G1/endpoint/ep-1/heartbeat";
const std::string kDetails = "GET /api/v2/app/endpoint/ep-1";
const std::string kEntitlements = "GET /api/v1/app/groups/G1/entitlements";
const std::string kIdentityLogout = "POST /oauth2/uak/logout";
// What reset_state leaves behind with its empty group settings. It is the logout's last call on
// the state manager, so finding it at the end shows that no task of the old session wrote after
// it.
const std::string kNobody = "settings: , , , ,  , , ";
const std::string kDeactivated =
    "Deactivate { data: DeactivationEventData { success: true, error_type: UnknownFailure, "
    "message: \"Unknown error:'bye' occurred\" } }";

// A task that must come to its end by itself.
template <typename Result>
bool ends_soon(const std::future<Result>& task) {
  // Real time, unlike the client's clock, which the tests move by hand.
  return task.wait_for(10s) == std::future_status::ready;
}

TEST(Logout, HappensWhateverTheIdentityServiceAnswers) {
  ConnectedClient client;
  // An hour is long enough that no renewal replaces the token, which is compared with the logout's
  // body below.
  client.account.access_token = client.token(1h);
  ASSERT_TRUE(client.log_in());
  client.state_manager.calls();
  client.server.on(kIdentityLogout, Reply{.status = 500});

  bool told = false;
  // The callback runs between the two messages: the portal has been told and is_activated is
  // already false, but Deactivate is still to come. Draining the queue inside it leaves exactly
  // that one message for the check afterwards.
  ASSERT_TRUE(client.user.deactivate_user_inner(
      UserError::GroupMigrated,
      [&] {
        EXPECT_FALSE(client.user.is_activated());
        EXPECT_THAT(client.take_messages(), ElementsAre("PortalAuthUpdate { auth: None }"));
        told = true;
      },
      kNeverStops));
  EXPECT_TRUE(told);
  EXPECT_THAT(
      client.take_messages(),
      ElementsAre("Deactivate { data: DeactivationEventData { success: true, error_type: GroupMigrated, "
                  "message: \"User Group Has Changed\" } }"));
  EXPECT_THAT(client.state_manager.calls(), ElementsAre("end call", "logged out", "stop workers", kNobody));
  const loopback::Request request = client.server.requests().back();
  EXPECT_EQ(request.line(), kIdentityLogout);
  EXPECT_EQ(request.body, R"({"access_token":")" + client.account.access_token + R"("})");
  EXPECT_EQ(request.header("Authorization"), std::nullopt);

  // With neither a credential nor an activation left, a second logout returns before it sends
  // anything.
  EXPECT_EQ(client.log_out().error(), UserError(UserError::UnknownError, "No user context available"));
  EXPECT_THAT(client.take_messages(), IsEmpty());
  EXPECT_EQ(client.user.get_access_token(kNeverStops).error(),
            UserError(UserError::UnknownError, "No credential available"));
  EXPECT_EQ(client.user.cached_activate_user_inner(kNeverStops).error(),
            UserError(UserError::NoCachedCredentials));
}

// Each request of a heartbeat in turn hangs while the user logs out, and is answered when another one has
// logged in.
TEST(Logout, CutsOffAHeartbeat) {
  for (const std::string& hanging : {kHeartbeat, kDetails, kEntitlements}) {
    SCOPED_TRACE(hanging);
    ConnectedClient client;
    ASSERT_TRUE(client.log_in());
    // The newer stamps make the heartbeat fetch the details and the entitlements again. Otherwise
    // two of the three requests would never be there to hang.
    client.account.details["lastUpdatedAt"] = "2025-02-02T00:00:00Z";
    client.account.settings["lastUpdatedAt"] = "2025-02-02T00:00:00Z";
    client.account.serve(client.server);
    Gate gate;
    const nlohmann::json details = {{"success", true}, {"statusCode", 200}, {"data", client.account.details}};
    client.server.on(hanging, Reply{.body = details.dump(), .hold = gate});
    // The login has already made some of these requests, so the heartbeat's own is the one after
    // them.
    const std::size_t before = client.server.requests(hanging).size();
    client.clock.advance(120s);
    client.server.wait_for(hanging, before + 1);
    client.take_messages();

    // The gate is still shut, so the logout can only finish by cutting the request off, not by
    // waiting for its reply.
    ASSERT_TRUE(ends_soon(std::async([&] { return client.log_out(); })));
    EXPECT_THAT(client.take_messages(), ElementsAre("PortalAuthUpdate { auth: None }", kDeactivated));
    EXPECT_EQ(client.state_manager.calls().back(), kNobody);

    client.account = DemoAccount("ep-2", "G2");
    client.account.details["userId"] = "second";
    ASSERT_TRUE(client.log_in());
    gate.open();
    ASSERT_TRUE(client.clock.await_sleeper(120s));
    // Loaded afresh from the store, to show that the late reply hasn't replaced the second user's
    // stored credential either.
    CredentialStore stored = credential_store(client.system_info->user.user_name);
    ASSERT_TRUE(stored.load());
    EXPECT_EQ(stored.value->user_id, "second");
    EXPECT_THAT(client.take_messages(), IsEmpty());
  }
}

TEST(Logout, WaitsForTheStepThatAHeartbeatIsIn) {
  ConnectedClient client;
  ASSERT_TRUE(client.log_in());
  // Declared outside the callback on purpose. The destructor of a future from std::async waits for
  // its task, and this task waits for the very step the callback runs in, so a local one would
  // deadlock.
  std::future<UserV3::Result> logout;
  // Set after the login, which restarts the workers as well and would trigger it too early.
  client.state_manager.on_restart = [&] {
    logout = std::async([&] { return client.log_out(); });
    EXPECT_ANY_THROW(client.server.wait_for(kIdentityLogout, 1, 100ms)) << "the logout didn't wait";
  };
  client.account.settings["lastUpdatedAt"] = "2025-02-02T00:00:00Z";
  client.account.serve(client.server);
  client.clock.advance(120s);
  client.server.wait_for(kIdentityLogout);
  ASSERT_TRUE(logout.get());
  EXPECT_EQ(client.state_manager.calls().back(), kNobody);
  EXPECT_EQ(client.take_messages().back(), kDeactivated);
}

TEST(Logout, EndsTheSessionWithTheNewestToken) {
  ConnectedClient client;
  // After 120 of its 400 seconds the token has 280 left, which is little enough for the heartbeat
  // to renew it.
  client.account.access_token = client.token(400s);
  client.account.renewed_access_token = client.token(1h);
  ASSERT_TRUE(client.log_in());
  Gate gate;
  client.server.on("POST /oauth2/uak/refresh",
                   Reply{.body = renewal(client.account.renewed_access_token, "r2"), .hold = gate});
  client.clock.advance(120s);  // to the heartbeat, which needs another token
  client.server.wait_for("POST /oauth2/uak/refresh");
  // forget_user takes the refresh lock before it reads the credential, so it waits for a renewal
  // under way and then passes on the new token.
  auto logout = std::async([&] { return client.log_out(); });
  gate.open();
  ASSERT_TRUE(logout.get());
  // Not the last request: that of a heartbeat which the logout has cut off may arrive later.
  EXPECT_THAT(client.server.wait_for(kIdentityLogout).body, HasSubstr(client.account.renewed_access_token));
}

// A login that is stopped at any of its requests leaves something that a logout can clear, or nothing.
TEST(Logout, ClearsAStoppedLogin) {
  const std::string preferences = "/api/v2/app/groups/G1/endpoint/ep-1/preferences";
  for (const std::string& hanging : {std::string("POST /api/v1/app/endpoint/authenticate"), kDetails,
                                     "GET " + preferences, kEntitlements, "POST " + preferences}) {
    SCOPED_TRACE(hanging);
    ConnectedClient client;
    // Nobody opens this gate, so only the stop request can end the login.
    client.server.on(hanging, Reply{.hold = Gate()});
    std::stop_source stop;
    auto login =
        std::async([&] { return client.user.activate_user_inner("G1", "u", false, stop.get_token()); });
    client.server.wait_for(hanging);
    stop.request_stop();
    ASSERT_TRUE(ends_soon(login));
    EXPECT_FALSE(login.get());

    // Stopped at the authentication, the login has no credential yet and the logout fails without
    // a request. Stopped later, it has one, and the identity session is ended once. The login was
    // never completed, so no Deactivate follows in either case.
    const bool had_tokens = client.log_out().has_value();
    EXPECT_EQ(client.server.requests(kIdentityLogout).size(), had_tokens ? 1 : 0);
    EXPECT_EQ(client.user.cached_activate_user_inner(kNeverStops).error(),
              UserError(UserError::NoCachedCredentials));
    EXPECT_THAT(client.take_messages(), Each("PortalAuthUpdate { auth: None }"));
  }
}

TEST(Logout, NeverWaitsForTheActor) {
  ConnectedClient client;
  ASSERT_TRUE(client.log_in());
  while (client.queue->free_slots() > 0) client.queue->post(Messages::ModelDownloadStarted{});
  // The queue is full and nobody reads it, so a logout that waited for a free slot would hang
  // here.
  ASSERT_TRUE(ends_soon(std::async([&] { return client.log_out(); })));
  EXPECT_EQ(client.take_messages().back(), kDeactivated);

  ASSERT_TRUE(client.log_in());
  client.queue->close();
  // Only the last message fails. By then the user is forgotten and the state reset, as the next
  // two checks show.
  EXPECT_EQ(client.log_out().error(), UserError(UserError::UnknownError, "Event channel closed"));
  EXPECT_FALSE(client.user.is_activated());
  EXPECT_EQ(client.state_manager.calls().back(), kNobody);
}

TEST(Logout, IsOverWhenTheHostHearsOfIt) {
  ConnectedClient client;
  ASSERT_TRUE(client.log_in());
  // Plays a host that logs in the moment it reads Deactivate, perhaps before log_out has returned.
  // Anything the logout still did after that message would hit the new session.
  auto next_login = std::async([&] {
    EXPECT_TRUE(next_message<Messages::PortalAuthUpdate>(*client.queue));
    EXPECT_TRUE(next_message<Messages::Deactivate>(*client.queue));
    return client.log_in();
  });
  ASSERT_TRUE(client.log_out());
  ASSERT_TRUE(next_login.get());
  EXPECT_TRUE(client.user.is_activated());
  EXPECT_TRUE(client.clock.await_sleeper(120s));  // the new session's heartbeat
  ASSERT_TRUE(client.log_out());
  EXPECT_EQ(client.take_messages().back(), kDeactivated);
}

TEST(Logout, MakesLateRepliesMeaningless) {
  ConnectedClient client;
  ASSERT_TRUE(client.log_in());
  Gate gate;
  const Reply migrated{.status = 400,
                       .body = R"({"statusCode":400,"errorCode":"GROUP_MIGRATED","message":""})"};
  Reply late = migrated;
  late.hold = gate;
  const std::string update = "POST /api/v2/app/groups/G1/endpoint/ep-1/preferences";
  // Set only after the login, which posts the voice to the same path and would otherwise use up
  // the first of the two replies.
  client.server.on(update, migrated, late);
  const types::structs::EndpointPreference preference{"isNcSynthEnabled", true, "r", "User"};
  client.user.update_endpoint_preferences(preference, kNeverStops);
  // The first reply shows that this error does reach the host during a session, so the silence
  // after the late one means something.
  EXPECT_THAT(client.take_messages(), ElementsAre("ShouldDeactivate { error: \"User Group Has Changed\" }"));

  const std::size_t before = client.server.requests(update).size();
  auto updating = std::async([&] { client.user.update_endpoint_preferences(preference, kNeverStops); });
  client.server.wait_for(update, before + 1);
  ASSERT_TRUE(client.log_out());
  client.account = DemoAccount("ep-2", "G2");
  ASSERT_TRUE(client.log_in());
  gate.open();
  // Waits until the late reply has been dealt with. Otherwise the queue might be looked at too
  // early and be empty for the wrong reason.
  updating.get();
  EXPECT_THAT(client.take_messages(), IsEmpty());
}

}  // namespace
}  // namespace talvo_sdk::user::v3
