// Between login and logout: heartbeat, tokens, preferences, telemetry and the choice of models.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <future>

#include "loopback/token.h"
#include "storage/sqlite_storage.h"
#include "support/next_message.h"
#include "user/v2/test_fixture.h"

namespace talvo_sdk::user::v2 {
namespace {

using namespace std::chrono_literals;
using loopback::Gate;
using loopback::Reply;
using messaging::Messages;
using support::next_message;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using types::enums::TelemetryEventType;
using Json = nlohmann::json;

// Method, path and query together name a request to the loopback server, both for setting a reply
// and for looking up what came in. A changed api-version therefore shows up as a request that
// these tests do not find.
const std::string kHeartbeat = "POST /api/agents/5/heartbeat?api-version=7";
const std::string kRenewal = "POST /api/agents/reauthenticate?api-version=6";
const std::string kLogout = "PATCH /api/agents/5/logout?api-version=2";

struct OlderSession : ConnectedClient, testing::Test {
  // Ends one heartbeat wait. The sleeper must be there before the clock moves, or the advance
  // would pass before the wait begins. Advancing moves the wall clock too, so it is first set back
  // by the same 30 minutes and ends where it started. A failed ASSERT leaves this helper but not
  // the test that called it.
  void let_heart_beat() {
    ASSERT_TRUE(clock.await_sleeper(30min));
    clock.set_wall(clock.wall_now() - 30min);  // the tokens stay young
    clock.advance(30min);
  }
  // Takes the next health message off the queue. If none comes, value() throws and the test fails
  // there.
  bool next_health() { return next_message<Messages::HealthCheck>(*queue).value().data.heartbeat_succeeded; }
};

// ---- The heartbeat

TEST_F(OlderSession, HeartbeatBringsTheWorkspacesSettingsAndOutlivesAFailure) {
  ASSERT_TRUE(log_in());
  server.on(kHeartbeat, Reply{.status = 401});
  let_heart_beat();
  EXPECT_FALSE(next_health());
  // The failed heartbeat does not renew the token at once. The renewal belongs to the next beat,
  // where the count below finds it.
  EXPECT_THAT(server.requests(kRenewal), IsEmpty());

  workspace.agent["appConfig"]["isMicMuteAllowed"] = true;
  // The replies are set up anew from the changed record. This also replaces the 401, so the next
  // beat can succeed.
  workspace.serve(server);
  let_heart_beat();
  EXPECT_TRUE(next_health());
  const auto news = next_message<Messages::HeartBeat>(*queue).value().data;
  EXPECT_TRUE(news.settings.is_mic_mute_allowed);
  EXPECT_EQ(server.requests(kRenewal).size(), 1) << "the service may only have disliked the token";
  // The body is compared as text, so the order of its keys counts. Kinds of model that are not in
  // use go out as empty strings and are not left out.
  EXPECT_EQ(
      server.wait_for(kHeartbeat).body,
      R"({"loginId":"42-7","workspaceKey":"42","machineName":"HOST","appVersion":"2.0.1","isOnCall":false,)"
      R"("onCallProcessName":"","models":{"at":"AT2.1.OV.hdf5","ncIn":"","ncOut":""},"osType":"unknown"})");
}

TEST_F(OlderSession, HeartbeatAsksForTheLogoutOfADisabledOrExpiredAgent) {
  ASSERT_TRUE(log_in());
  // Both replies say that the login has expired. The first also says that the agent is disabled,
  // and that reason wins; the second leaves the expiry as the reason. The heartbeat itself counts
  // as a success both times.
  for (const bool is_disabled : {true, false}) {
    const Json reply = {{"appConfig", workspace.agent["appConfig"]},
                        {"isDisabled", is_disabled},
                        {"isLoginExpired", true},
                        {"success", true}};
    server.on(kHeartbeat, Reply{.body = reply.dump()});
    let_heart_beat();
    EXPECT_TRUE(next_health());
    EXPECT_EQ(next_message<Messages::ShouldDeactivate>(*queue).value().error.kind,
              is_disabled ? UserError::UserDisabled : UserError::SessionExpired);
  }
  // In doubt the renewal of the token decides.
  server.on(kHeartbeat, Reply{.status = 403, .body = R"({"message":"Forbidden"})"});
  let_heart_beat();
  EXPECT_FALSE(next_health());
  EXPECT_THAT(take_messages(), IsEmpty());
  // The beat after the refused one renews the token first. A 403 without a body from the renewal
  // itself is final, unlike the heartbeat's 403 above, and so the logout is asked for.
  server.on(kRenewal, Reply{.status = 403});
  let_heart_beat();
  EXPECT_EQ(next_message<Messages::ShouldDeactivate>(*queue).value().error.kind, UserError::UnAuthorized);
}

TEST(OlderHeartbeat, TakesItsPeriodFromTheEnvironment) {
  // A leading plus sign is accepted. Zero, a negative number and a number with a unit fall back to
  // 30 minutes. The largest unsigned 64-bit value is held to 3650 days, so that it cannot overflow
  // the clock's arithmetic.
  const std::pair<const char*, std::chrono::minutes> cases[] = {
      {"+15", 15min}, {"0", 30min}, {"-5", 30min}, {"5m", 30min}, {"18446744073709551615", 3650 * 24h}};
  for (const auto& [text, period] : cases) {
    // The variable is set before the client exists, and each case has its own client, so no period
    // carries over from the case before.
    setenv("HEARTBEAT_INTERVAL_V2", text, 1);
    ConnectedClient client;
    ASSERT_TRUE(client.log_in());
    EXPECT_TRUE(client.clock.await_sleeper(period)) << text;
  }
  // The environment belongs to the whole process. Left set, the variable would change the period
  // that let_heart_beat waits for in other tests.
  unsetenv("HEARTBEAT_INTERVAL_V2");
}

// ---- Tokens and the logout

TEST_F(OlderSession, LogoutCutsOffAHeartbeatAndForgetsTheAgentWhateverTheServiceSays) {
  ASSERT_TRUE(log_in());
  // One blank entry gives the logout something to clear. Without it the check for an empty
  // selection below would prove nothing.
  user.models().set_selected_models({{}});
  // Nobody keeps a handle to this gate, so the reply is held for good. The logout can finish only
  // by cutting the request off.
  server.on(kHeartbeat, Reply{.hold = Gate()});
  server.on(kLogout, Reply{.status = 500});
  let_heart_beat();
  // The heartbeat has to be at the server before the logout starts, or there would be nothing
  // under way to cut off.
  server.wait_for(kHeartbeat);
  log_out();

  EXPECT_EQ(server.wait_for(kLogout).body, R"({"loginId":"42-7","machineName":"HOST"})");
  // Deactivate is the one message, so the heartbeat that was cut off does not report a failure of
  // its own.
  EXPECT_THAT(take_messages(), ElementsAre(testing::StartsWith("Deactivate")));
  EXPECT_THAT(user.models().get_selected_models(), IsEmpty());
  EXPECT_THAT(outcome_of(user.get_auth_info(kNeverStops)), HasSubstr("Not authenticated"));
  EXPECT_FALSE(credential_store(system_info->user.user_name).load());
  // A save that comes after the logout must not bring the agent back. The storage opens and reads
  // without an error, but the record is absent.
  user.save_user_info();
  EXPECT_FALSE(storage::SqliteStorage::open(directory.path()).value()->read("v2_user_info").value());
}

TEST_F(OlderSession, RenewsOnceForAllCallersAndLogsOutWithTheNewToken) {
  workspace.refresh_token = loopback::token_for("refresh", 24h);
  workspace.serve(server);
  ASSERT_TRUE(log_in());
  // With 57 of its 60 minutes gone the token is still valid, but it is close enough to its end to
  // be renewed.
  clock.set_wall(clock.wall_now() + 57min);
  workspace.access_token = loopback::token_for("renewed", 24h);
  Gate gate;
  // The gate holds the reply back, so that the second caller and the logout can arrive while the
  // renewal is still under way.
  server.on(kRenewal, Reply{.body = workspace.login("42-7").dump(), .hold = gate});

  std::stop_source stop;
  auto first = std::async(std::launch::async, [&] { return user.get_auth_info(stop.get_token()); });
  const auto renewal = server.wait_for(kRenewal);
  // The first caller's request started the renewal. Its stop must not cancel what the others are
  // waiting for, or a second renewal would be needed.
  stop.request_stop();
  auto second = std::async(std::launch::async, [&] { return user.get_auth_info(kNeverStops); });
  auto logout = std::async(std::launch::async, [&] { log_out(); });
  gate.open();
  logout.get();
  // The results of both calls are left unchecked: one caller was stopped and the other runs
  // against the logout, so either may end with or without a token.
  first.wait();
  second.wait();

  EXPECT_EQ(renewal.header("x-talvo-refresh-token"), workspace.refresh_token);
  EXPECT_EQ(renewal.body, R"({"workspaceKey":"42","loginId":"42-7"})");
  EXPECT_EQ(server.requests(kRenewal).size(), 1);
  // The logout carries the token from the reply that was held back, which shows that it waited for
  // the renewal instead of using the old token.
  EXPECT_EQ(server.wait_for(kLogout).header("x-talvo-access-token"), workspace.access_token);
  // The renewal brought new tokens while the logout was waiting. They must not be left in the
  // credential store afterwards.
  EXPECT_FALSE(credential_store(system_info->user.user_name).load());
}

TEST_F(OlderSession, RenewsInTimeThoughTheClockIsSlow) {
  // The wall clock now runs ten minutes behind the token. After 56 minutes it still suggests 70 -
  // 56 = 14 minutes of life where 4 are left, so the wall clock alone would bring the renewal too
  // late.
  clock.set_wall(clock.wall_now() - 10min);
  ASSERT_TRUE(log_in());
  clock.advance(56min);  // of the token's hour
  EXPECT_TRUE(user.get_auth_info(kNeverStops));
  EXPECT_EQ(server.requests(kRenewal).size(), 1);
}

TEST_F(OlderSession, AsksForTheLogoutWhenTheRefreshTokenIsRefusedOrHasExpired) {
  ASSERT_TRUE(log_in());
  // A day is long past the access token's hour but within the refresh token's life, so each call
  // below has to ask the service.
  clock.set_wall(clock.wall_now() + 24h);
  // A body that is understood outweighs the status. A bare 404 lets the session go on, but with
  // invalid_grant it ends it; a bare 400 ends it, but with temporarily_unavailable it does not.
  // The outcome is what the caller gets, the reason is what the host is told.
  const struct {
    int status;
    std::string outcome;
    std::string reason;  // of the logout; empty: the session goes on
    std::string body = "";
  } replies[] = {
      {503, "Server Down", ""},
      {404, "Invalid Credentials", ""},  // of a gateway
      {400, "Invalid Credentials", "Token has expired"},
      {401, "Invalid Credentials", "Token has expired"},
      {403, "User Not Authorized", "User Not Authorized"},
      {403, "User Not Authorized", "", R"({"message":"Forbidden"})"},  // of a gateway
      {404, "Invalid Credentials", "", R"({"error":"no_route"})"},     // likewise
      {404, "Invalid Credentials", "Token has expired", R"({"error":"invalid_grant"})"},
      {400, "Invalid Credentials", "", R"({"error":"temporarily_unavailable"})"},
      {400, "Invalid Credentials", "Token has expired",
       R"({"statusCode":400,"errorCode":"USER_DISABLED","message":""})"},
  };
  for (const auto& [status, outcome, reason, body] : replies) {
    server.on(kRenewal, Reply{.status = status, .body = body});
    EXPECT_EQ(outcome_of(user.get_auth_info(kNeverStops)), outcome);
    const auto messages = take_messages();
    // The count is needed beside the next check, because Each also holds for an empty list.
    EXPECT_EQ(messages.size(), reason.empty() ? 0 : 1) << status;
    EXPECT_THAT(messages, testing::Each(HasSubstr("ShouldDeactivate { error: \"" + reason)));
  }

  clock.set_wall(clock.wall_now() + 31 * 24h);
  EXPECT_EQ(outcome_of(user.get_auth_info(kNeverStops)), "Token has expired, re-authentication required");
  EXPECT_THAT(take_messages(), ElementsAre(HasSubstr("ShouldDeactivate { error: \"Token has expired")));
  // Once the refresh token itself has expired, the client answers without a request. The count
  // therefore stays at the table's ten rows, each of which asked afresh even after an earlier
  // refusal.
  EXPECT_EQ(server.requests(kRenewal).size(), std::size(replies));
}

// ---- Preferences

TEST(OlderPreferences, GoOutUnderTheServicesOwnNames) {
  // An agent has one switch at the service, and it stands for the agent's product. For an accent
  // translation agent, turning noise cancellation on sends nothing and still succeeds, while
  // turning it off switches synthesis off. The number 0 is not taken for false. A voice may be
  // given by name or number, and 2 goes out as -1.
  const struct {
    std::string product;
    std::string key;
    types::enums::ValueType value;
    std::string sent;
  } cases[] = {
      {"AT", "voice", std::string("masculine"), "AgentVoice 1"},
      {"AT", "voice", std::string("feminine"), "AgentVoice 0"},
      {"AT", "voice", 1, "AgentVoice 1"},
      {"AT", "voice", 2, "AgentVoice -1"},
      {"AT", "isAtSynthEnabled", true, "IsSynthesisEnabled true"},
      {"AT", "isNcSynthEnabled", true, "ok"},
      {"AT", "isNcSynthEnabled", 0, "ok"},
      {"AT", "isNcSynthEnabled", false, "IsSynthesisEnabled false"},
      {"NC", "isNcSynthEnabled", true, "IsSynthesisEnabled true"},
      {"NC", "isInboundNcSynthEnabled", true, "IsIncomingSynthesisEnabled true"},
      {"NC", "speakerEnrollmentConfig", std::optional<types::structs::SpeakerEnrollmentConfig>(),
       "SpeakerEnrollment null"},
      {"NC", "isSeSynthEnabled", true, "Unknown error:'Invalid preference key' occurred"},
  };
  for (const auto& each : cases) {
    ConnectedClient client;
    client.workspace.model_type = each.product;
    client.workspace.agent["appConfig"]["autoEnableTalvoOnLaunch"] = true;  // so the login sends none
    client.workspace.serve(client.server);
    ASSERT_TRUE(client.log_in());
    std::string sent =
        outcome_of(client.user.update_endpoint_preferences_inner({each.key, each.value}, kNeverStops));
    // If a request went out, its name and value replace the outcome. Otherwise the outcome stays,
    // which is "ok" or the text of an error.
    if (!client.server.requests(kPreferences).empty()) {
      const Json body = client.body_of(kPreferences);
      sent = body.at("preferenceName").get<std::string>() + " " + body.at("newValue").dump();
    }
    EXPECT_EQ(sent, each.sent) << each.key;
  }
}

// ---- Telemetry

TEST_F(OlderSession, CollectsTelemetryUntilTheServiceTellsWhereItGoes) {
  // The address ends in slashes on purpose. The events must still arrive at /v2/track without
  // doubled ones.
  const Json config = {{"code", "SUCCESS"},
                       {"data", {{"proxyUrl", server.url("//")}, {"appInsightsKey", "K"}}}};
  const Reply failure{.status = 500};
  // The replies are used in turn, and the first seven fail in different ways. "nowhere" passes the
  // check for empty fields and is refused only when the telemetry service is given it, which must
  // lead to another attempt as well.
  server.on(kProxyConfig, failure, Reply{.body = "[]"}, Reply{.body = R"({"code":7})"},
            Reply{.body = R"({"code":"SUCCESS"})"},
            Reply{.body = R"({"code":"SUCCESS","data":{"proxyUrl":"","appInsightsKey":"K"}})"},
            Reply{.body = R"({"code":"SUCCESS","data":{"proxyUrl":"nowhere","appInsightsKey":"K"}})"},
            failure, Reply{.body = config.dump()});
  const auto report = [&](TelemetryEventType type, const char* name) {
    user.handle_telemetry_event(type, Json{{"data", {{"name", name}}}}.dump());
  };
  // This type of event is taken only from a logged-in agent, so this one is dropped, not
  // collected.
  report(TelemetryEventType::CustomEvent, "before the login");
  ASSERT_TRUE(log_in());
  report(TelemetryEventType::CustomEvent, "in the session");

  // Seven failures give seven waits. The delay doubles up to 32 seconds, and the next would be 64
  // but is held to 60. The eighth reply is the good one.
  for (const auto delay : {1s, 2s, 4s, 8s, 16s, 32s, 60s}) {
    ASSERT_TRUE(clock.await_sleeper(delay)) << delay.count();
    EXPECT_THAT(server.requests("POST /v2/track"), IsEmpty());
    clock.advance(delay);
  }
  const Json event = body_of("POST /v2/track");
  EXPECT_EQ(event["iKey"], "K");
  // The event was reported before any address was known, so it must have been kept through all the
  // failed attempts.
  EXPECT_THAT(event.dump(), HasSubstr("in the session"));
  EXPECT_FALSE(server.wait_for(kProxyConfig).header("x-talvo-api-key"));  // this build has none
}

TEST_F(OlderSession, NeverSendsAWorkspacesTelemetryToTheAddressOfAnEarlierOne) {
  server.on(kProxyConfig, Reply{.status = 500});
  ASSERT_TRUE(log_in());
  // The first workspace's task has asked once and is now in its first wait, so the logout finds it
  // still alive.
  ASSERT_TRUE(clock.await_sleeper(1s));
  log_out();

  workspace.agent["workspaceId"] = 10;
  workspace.serve(server);
  server.on("GET /api/workspaces/10/proxy-config", Reply{.status = 500});
  ASSERT_TRUE(log_in());
  for (const auto delay : {1s, 2s, 4s}) {
    ASSERT_TRUE(clock.await_sleeper(delay));
    clock.advance(delay);
  }
  // The clock has moved seven seconds since the second login. Had the first workspace's task lived
  // on, it would have woken and asked for its address again.
  EXPECT_EQ(server.requests(kProxyConfig).size(), 1);
}

// ---- Models

TEST_F(OlderSession, SelectsTheNamedModelsAndElseThePackagedOnes) {
  support::write_file(directories.model_dir / "IB-NC3.0.ONNX.hdf5");
  // The first name is a plain file name and is taken. The second leads out of the folder and is
  // not, so the packaged IB-NC3.0 file written above is used in its place.
  workspace.models = {{"at", {"AT3.0.OV.hdf5", "weights"}}, {"ncIn", {"../IB-NC4.0.ONNX.hdf5", "weights"}}};
  workspace.app.update({{"version", "3.0.0"}, {"forceUpdate", 7}, {"updateStartTime", "01:00"}});
  workspace.serve(server);
  ASSERT_TRUE(user.activate_user_inner("42", "a&b", types::enums::AuthenticationMechanism::UserActivationKey,
                                       false, kNeverStops));

  const auto selection = user.select_models(kNeverStops).value();
  // The login id is made of the workspace key and the agent's key. Its ampersand must go out as
  // %26, or the query would split there. The atModel is the model in use, not the one on offer.
  EXPECT_THAT(
      server.lines("GET /api/app-updates/*"),
      ElementsAre("GET /api/app-updates/app-version-details?api-version=7&loginId=42-a%26b&workspaceKey=42"
                  "&osType=unknown&includeAppDetails=true&atModel=AT2.1.OV.hdf5"));
  ASSERT_EQ(selection.models.size(), 2);
  // The pair holds copies of the two models, and the reference keeps that temporary alive to the
  // end of the test.
  const auto& [named, packaged] = std::pair(selection.models[0], selection.models[1]);
  EXPECT_TRUE(named.is_download_required && named.download_url && named.expected_sha256);
  EXPECT_EQ(named.model_retentions_limit, 2);
  EXPECT_EQ(packaged.destination_path, directories.model_dir / "IB-NC3.0.ONNX.hdf5");
  EXPECT_FALSE(packaged.is_download_required || packaged.download_url);

  // The same reply that names the models also describes the newer app, so selecting models is what
  // puts this offer on the queue.
  const auto offer = next_message<Messages::AutoUpdateEvent>(*queue).value().data;
  EXPECT_EQ(offer.version, "3.0.0");
  EXPECT_EQ(offer.force_update_days, 7);
  EXPECT_EQ(offer.download_preferences.start_time, "01:00");
}

}  // namespace
}  // namespace talvo_sdk::user::v2
