// The logins against a demo account: what is sent, in which order, and what the host is told.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/log_of.h"
#include "user/v3/test_fixture.h"

namespace talvo_sdk::user::v3 {
namespace {

using namespace std::chrono_literals;
using loopback::DemoAccount;
using loopback::Reply;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;
using types::enums::AuthenticationMechanism;
using types::enums::ModelType;

// Drives a UserV3 against a loopback server that plays a demo account, and compares the recorded
// requests, the results, the calls on the state manager and the captured log with literal
// expectations. Each test builds its own client, so no session carries over from one test to the
// next. Inside a test the order counts, because a login or a verified installer leaves ids and
// tokens that later calls rely on. A test that changes the account and then calls an activate
// method itself first hands the account to the server with serve.
const std::string kAuthenticate = "POST /api/v1/app/endpoint/authenticate";

// An empty string means success, so comparing with an expected message also fails when the call
// unexpectedly succeeds.
std::string error_of(const auto& result) {
  return result ? "" : result.error().text();
}

// Both ids are trimmed, but only the group id is put in upper case: " ab12 " goes out as "AB12",
// while " Agent.One " keeps its capitals.
TEST(Login, WithUserAccessKeySendsTrimmedIds) {
  ConnectedClient client;
  ASSERT_TRUE(client.user.activate_user_inner(" ab12 ", " Agent.One ", false, kNeverStops));
  const loopback::Request login = client.server.requests().front();
  EXPECT_EQ(login.line(), kAuthenticate);
  // No token exists before the login, so the header has to be absent altogether, not merely empty.
  EXPECT_EQ(login.header("Authorization"), std::nullopt);
  EXPECT_EQ(login.header("User-Agent"), "TalvoSdk/unknown/2.0.1");
  EXPECT_EQ(
      login.body,
      R"({"appVersion":"2.0.1","machineName":"HOST","groupId":"AB12","userId":"Agent.One","force":false})");

  // The byte 0xFF can't occur in UTF-8. Such an id still isn't empty, and it must not make the
  // login fail while the JSON body is built.
  EXPECT_TRUE(client.user.activate_user_inner("g", "\xFF", false, kNeverStops));  // no text at all

  // Counted before the loop, so that the comparison after it proves that refused ids never reach
  // the server. The hyphen in "ab-12" gets the same error as a group id that is blank after
  // trimming.
  const std::size_t sent = client.server.requests().size();
  for (const auto& [group, user] : {std::pair("ab-12", "u"), {" ", "u"}, {"g", ""}}) {
    EXPECT_EQ(client.user.activate_user_inner(group, user, false, kNeverStops).error(),
              UserError(UserError::EmptyCredentials));
  }
  EXPECT_EQ(client.server.requests().size(), sent);
}

TEST(Login, WithApiKeyFetchesTheUsersData) {
  ConnectedClient client;
  client.account.settings["hbFrequencyInSeconds"] = 3;
  client.account.serve(client.server);
  const auto login = client.user.activate_api_key_inner(" K ", kNeverStops);
  ASSERT_TRUE(login) << error_of(login);

  const std::string preferences = "/api/v2/app/groups/G1/endpoint/ep-1/preferences";
  // ElementsAre pins the order and the number of the requests, so an additional one fails the test
  // just as a missing one does.
  EXPECT_THAT(client.server.lines(),
              ElementsAre("POST /oauth2/api-key/login", "GET /api/v2/app/endpoint/ep-1", "GET " + preferences,
                          "GET /api/v1/sdk/groups/G1/entitlements", "POST " + preferences));
  EXPECT_EQ(client.server.requests().front().body, R"({"api_key":"K"})");
  EXPECT_EQ(
      client.server.requests().back().body,
      R"({"preferences":[{"preferenceKey":"voice","newValue":"unknown","reason":"Toggle based on user's preference","updatedBy":"User"}]})");
  for (const loopback::Request& get : client.server.requests("GET *")) {
    EXPECT_EQ(get.body, "");
    EXPECT_EQ(get.header("Content-Type"), std::nullopt);
  }

  // The heartbeat runs in a task of its own. If the clock moved before that task had gone to
  // sleep, its three seconds might only start afterwards and the request would not come.
  ASSERT_TRUE(client.clock.await_sleeper(3s));  // for the first heartbeat
  client.clock.advance(3s);
  client.server.wait_for("GET /api/v1/app/groups/G1/endpoint/ep-1/heartbeat");
}

// The steps build on each other: verifying the installer supplies the installer id, and sending a
// passcode supplies the email and the flow id. Changing their order changes which error is due.
TEST(Login, ByEveryOtherMeansUsesWhatCameBefore) {
  ConnectedClient client;
  UserV3& user = client.user;
  // Both the passcode and the installer id are missing here, and the passcode is reported. So it
  // is checked first, then the installer id, and the email last, as the calls after the first
  // logout show.
  EXPECT_EQ(error_of(user.verify_email_passcode_inner("", false, kNeverStops)), "Empty Passcode");
  EXPECT_EQ(error_of(user.verify_email_passcode_inner("1", false, kNeverStops)),
            "Installer Id Not Present or Invalid");
  EXPECT_EQ(error_of(user.auto_activate_user_inner(false, kNeverStops)),
            "Installer Id Not Present or Invalid");
  EXPECT_THAT(client.server.lines(), ElementsAre());

  // The id has to stay one segment of the path, so its slash, question mark and equals sign are
  // percent-encoded. Encoding would leave ".." as it is, a step up in the path, which is why that
  // id is refused instead.
  const auto installation = user.installer_id_verify_inner("a/b?c=1", kNeverStops);
  ASSERT_TRUE(installation) << error_of(installation);
  EXPECT_THAT(client.server.lines(), ElementsAre("GET /api/v1/app/installer/a%2Fb%3Fc%3D1/verify"));
  EXPECT_TRUE(installation->success);
  EXPECT_EQ(installation->group_id, "G1");
  EXPECT_EQ(installation->status, 2);
  EXPECT_EQ(error_of(user.installer_id_verify_inner("..", kNeverStops)),
            "Unknown error:'Invalid id' occurred");

  ASSERT_TRUE(user.auto_activate_user_inner(true, kNeverStops));
  // The user id is the system user name and the domain joined by an underscore, such as user7_NA
  // for user7 in NA. The digits aren't fixed, hence a pattern.
  EXPECT_THAT(
      client.server.requests(kAuthenticate + "/auto-activation").front().body,
      testing::MatchesRegex(R"(\{"userId":"user[0-9]+_NA","sysUserName":"user[0-9]+","sysDomainName":"NA",)"
                            R"("installerId":"installer-1","force":true\})"));
  ASSERT_TRUE(client.log_out());

  // The logout has dropped the email details but not the installer id, so the check now gets past
  // the installer and stops at the missing email.
  EXPECT_EQ(error_of(user.verify_email_passcode_inner("1", false, kNeverStops)),
            "No Email provided or send passcode not called before");
  EXPECT_EQ(error_of(user.send_email_passcode_inner("", kNeverStops)),
            "No Email provided or send passcode not called before");
  ASSERT_TRUE(user.send_email_passcode_inner("a@b.c", kNeverStops));
  ASSERT_TRUE(user.verify_email_passcode_inner("1234", true, kNeverStops));
  EXPECT_EQ(
      client.server.requests(kAuthenticate + "/email/verify-passcode").front().body,
      R"({"clientId":"talvo-app","email":"agent.one@example.com","flowId":"flow-1","installerId":"installer-1","code":"1234","force":true})");
  ASSERT_TRUE(client.log_out());

  // The mechanism decides how the logout ends the identity session: single sign-on goes to the
  // revoke endpoint with the token in the Authorization header, whereas an access key login sends
  // it in the body of another request.
  const types::structs::OAuth2Config config{AuthenticationMechanism::SingleSignOn, "c", "v", "a", "r"};
  ASSERT_TRUE(user.oauth2_authenticate_inner(config, kNeverStops));
  ASSERT_TRUE(client.log_out());
  const loopback::Request revocation = client.server.requests().back();
  EXPECT_EQ(revocation.line(), "POST /oauth2/token/revoke");
  EXPECT_EQ(revocation.body, R"({"client_id":"talvo-app","email":"agent.one@example.com"})");
  EXPECT_THAT(revocation.header("Authorization").value_or(""), testing::StartsWith("Bearer "));
}

TEST(Login, TellsWhyItFailed) {
  ConnectedClient client;
  // The same errorCode gives "Invalid Email" when the body has a message, and "Invalid
  // Credentials" when it has none and the status is 404. Without a body the reason phrase of the
  // status is told, and status 0 stands for no answer at all.
  const struct {
    int status;
    const char* body;
    int error_type;
    const char* message;
  } cases[] = {
      {401, R"({"statusCode":409,"errorCode":"INVALID_EMAIL","message":"m"})", 12, "Invalid Email"},
      {404, R"({"statusCode":409,"errorCode":"INVALID_EMAIL"})", 3, "Invalid Credentials"},
      {402, "", 22, "Unknown error:'Payment Required' occurred"},
      {0, "", 21, "Server Unreachable"},
      {200, "{}", 22,
       "Unknown error:'Failed to parse response body: missing field `message` at line 1 column 1' occurred"},
  };
  for (const auto& [status, body, error_type, message] : cases) {
    client.server.on(kAuthenticate + "/email/send-passcode", Reply{.status = status, .body = body});
    const auto sent = client.user.send_email_passcode_inner("a@b.c", kNeverStops);
    ASSERT_FALSE(sent);
    const types::structs::SdkResult outcome = user_error_to_sdk_result(sent.error());
    // Compared as a number, so that renumbering the enum, which would change what the host
    // receives, fails here.
    EXPECT_EQ(static_cast<int>(outcome.error_type), error_type) << status;
    EXPECT_EQ(outcome.message, message);
  }

  // The service accepts this login, but the client refuses the token it hands out, although its
  // exp lies in 2096. The cached login after it shows that no credential was stored.
  client.account.access_token = loopback::token({{"iat", 1}, {"exp", 4'000'000'000}});
  EXPECT_EQ(error_of(client.log_in()), "Invalid token");
  EXPECT_EQ(error_of(client.user.cached_activate_user_inner(kNeverStops)), "No cached credentials found");
}

// ---- What the host is told

TEST(Login, TellsWhatTheGroupMayUse) {
  ConnectedClient client(DemoAccount("e1", "g1"));
  const std::string stamp = "2025-01-01T00:00:00Z";
  const nlohmann::json metadata = {{"metadata", nlohmann::json::object()}};
  client.account.settings.erase("ncConfiguration");  // what is left, every group has
  // The stamp sits among the features but is none. Speech intelligence is no model type either: it
  // appears only as a flag in the settings.
  client.account.features = {
      {"accent_translation", metadata}, {"speech_intelligence", metadata}, {"lastUpdatedAt", stamp}};
  auto login = client.log_in();
  ASSERT_TRUE(login) << error_of(login);
  EXPECT_TRUE(login->success);
  EXPECT_EQ(login->machine_name, "HOST");
  EXPECT_EQ(login->user.first_name, "Ada");
  EXPECT_EQ(login->group.id, "g1");
  EXPECT_THAT(login->supported_model_types, ElementsAre(ModelType::AccentTranslation));
  const types::structs::Settings& settings = login->settings;
  EXPECT_TRUE(settings.is_outgoing_at_synthesis_ability_enabled);
  EXPECT_FALSE(settings.is_incoming_at_synthesis_ability_enabled);
  EXPECT_FALSE(settings.is_incoming_nc_synthesis_ability_enabled);
  EXPECT_TRUE(settings.is_incoming_se_synthesis_ability_enabled);
  EXPECT_TRUE(settings.is_hear_your_voice_enabled);
  EXPECT_TRUE(settings.is_speech_intelligence_enabled);
  EXPECT_EQ(settings.outbound_requested_synthesis_state, true);
  EXPECT_EQ(settings.inbound_requested_synthesis_state, true);
  // The frequencies and the settings have to be in place before the workers restart, and the
  // logged-in state comes last. The settings end with the access token, of which only the usual
  // start of a JWT is compared.
  EXPECT_THAT(
      client.state_manager.calls(),
      ElementsAre("counters: 60", "call metrics: 60",
                  testing::StartsWith("settings: agent.one, Ada Agent, g1, Demo Group, v1 2.0.1, UTC, ey"),
                  "restart workers", "logged in"));
  ASSERT_TRUE(client.log_out());

  client.account.features = {
      {"language_translation", metadata}, {"speech_intelligence", metadata}, {"lastUpdatedAt", stamp}};
  // Zero would mean no pause at all and falls back to 60 seconds. The huge value is cut to
  // 315360000 seconds, which is 3650 days of 86400 seconds.
  client.account.settings["countersFrequencyInSeconds"] = 0;
  client.account.settings["callCounterFrequencyInSeconds"] = 999'999'999'999;
  // Called only to drop what the first login and the logout have recorded, so that the last check
  // sees the second login alone.
  client.state_manager.calls();
  login = client.log_in();
  EXPECT_THAT(login->supported_model_types, ElementsAre(ModelType::LanguageTranslation));
  // The same speech_intelligence entry that switched the flag on beside accent translation leaves
  // it off beside language translation.
  EXPECT_FALSE(login->settings.is_speech_intelligence_enabled);
  EXPECT_THAT(client.state_manager.calls(), IsSupersetOf({"counters: 60", "call metrics: 315360000"}));
}

TEST(Login, ReportsTheVoiceWhateverTheServiceAnswers) {
  ConnectedClient client(DemoAccount("e1", "g1"));
  // The stored value is what gets reported. The API key login above, which sets no voice, reports
  // "unknown".
  client.account.preferences["voice"] = "masculine";
  const std::string report = "POST /api/v2/app/groups/g1/endpoint/e1/preferences";
  for (const int status : {200, 500}) {
    client.account.serve(client.server);
    client.server.on(report, Reply{.status = status});
    ASSERT_TRUE(client.user.activate_user_inner("g1", "u", false, kNeverStops));
    EXPECT_EQ(
        client.server.requests(report).back().body,
        R"({"preferences":[{"preferenceKey":"voice","newValue":"masculine","reason":"Toggle based on user's preference","updatedBy":"User"}]})");
  }
  // One report for each login: the 500 neither fails the login nor leads to another try.
  EXPECT_EQ(client.server.requests(report).size(), 2);
}

TEST(Login, TellsTheLogWhichServiceItCantReach) {
  // The client lives inside the lambda, so whatever it logs while it is destroyed is captured too.
  const std::string log = support::log_of([] {
    ConnectedClient client;
    client.server.on("POST /oauth2/api-key/login", Reply{.status = 0});
    EXPECT_EQ(error_of(client.user.activate_api_key_inner("K", kNeverStops)), "Server Unreachable");
  });
  EXPECT_THAT(log, testing::ContainsRegex("ERROR.*Request error .*http://127.*/oauth2/api-key/login"));
}

TEST(Login, LeavesNoSecretInTheLog) {
  const std::string log = support::log_of([] {
    ConnectedClient client;
    // A token with 200 seconds left is already due for renewal, which brings the refresh token
    // into play as well.
    client.account.access_token = client.token(200s);
    client.account.refresh_token = "REFRESH-SECRET";
    client.account.preferences["speakerEnrollmentConfig"] = {{"speakerEmbedding", "EMBEDDING-SECRET"}};
    ASSERT_TRUE(client.log_in());
    ASSERT_TRUE(client.log_out());
    client.account.serve(client.server);
    ASSERT_TRUE(client.user.activate_api_key_inner("KEY-SECRET", kNeverStops));

    // Services tell what is wrong with a request by repeating it.
    client.server.on("*", [](const loopback::Request& request) {
      const nlohmann::json detail = {{"input", request.body}, {"headers", request.headers}};
      return Reply{.status = 422, .body = detail.dump()};
    });
    // Sent while the user is still logged in, so the echoed headers contain the access token. The
    // two calls after the logout have the key and the email echoed from their bodies.
    EXPECT_FALSE(client.user.submit_onboarding_form_inner({}, kNeverStops));
    EXPECT_TRUE(client.log_out());
    EXPECT_FALSE(client.user.activate_api_key_inner("KEY-SECRET", kNeverStops));
    EXPECT_FALSE(client.user.send_email_passcode_inner("agent.one@example.com", kNeverStops));
  });
  // These two lines prove that responses and failures were logged at all. Without them an empty
  // log would pass the search for secrets.
  EXPECT_THAT(log, HasSubstr("EndpointPreferences response: "));
  EXPECT_THAT(log, HasSubstr("/oauth2/api-key/login failed with status: 422 Unprocessable Entity"));
  for (const char* secret : {"SECRET", "agent.one@example.com", "eyJ"})
    EXPECT_THAT(log, Not(HasSubstr(secret)));
}

TEST(Login, TellsTheHostButNotTheLogWhatAServiceRepeats) {
  const std::string log = support::log_of([] {
    ConnectedClient client;
    client.account.refresh_token = "1//0gSECRET";
    ASSERT_TRUE(client.log_in());
    client.server.on(
        "POST /oauth2/uak/refresh",
        Reply{.status = 400, .body = R"({"error":"no","error_description":"1//0gSECRET is odd"})"});
    // Two days outlast the access token, so the next call has to renew it first and runs into the
    // 400.
    client.clock.advance(std::chrono::days(2));
    const auto models = client.user.get_entitled_models_inner({"nc"}, kNeverStops);
    ASSERT_FALSE(models);
    const types::structs::SdkResult told = user_error_to_sdk_result(models.error());
    EXPECT_THAT(told.message, HasSubstr("1//0gSECRET is odd"));
    EXPECT_THAT(json::debug(told), HasSubstr("*//* is odd"));

    // The address stands in free text, in both messages, while the email field is empty. Masking
    // that field by its name would therefore not be enough.
    client.server.on("POST *", Reply{.body = R"({"message":"Sent to SECRET@example.com","data":{"email":"",
        "sentAt":"2025-01-01T00:00:00Z","flowId":"f","message":"Look into SECRET@example.com"}})"});
    EXPECT_TRUE(client.user.send_email_passcode_inner("SECRET@example.com", kNeverStops));
  });
  EXPECT_THAT(log, HasSubstr("Unrecognized OAuth2 error: *//* is odd"));
  EXPECT_THAT(log, HasSubstr("SendPasscode resp "));
  EXPECT_THAT(log, Not(HasSubstr("SECRET")));
}

// ---- The stored credential

TEST(CachedLogin, GoesOnWithTheLastLogin) {
  ConnectedClient client;
  ASSERT_TRUE(client.log_in());
  // The number of requests so far is also the index of the next one. A cached login begins with
  // the endpoint's details and doesn't authenticate again.
  const std::size_t sent = client.server.requests().size();
  const auto login = client.user.cached_activate_user_inner(kNeverStops);
  ASSERT_TRUE(login) << error_of(login);
  EXPECT_EQ(login->user.id, "agent.one");
  EXPECT_EQ(client.server.lines()[sent], "GET /api/v2/app/endpoint/ep-1");
}

TEST(CachedLogin, ChecksTheCredential) {
  ConnectedClient client;
  UserV3& user = client.user;
  client.account.refresh_token_expires_at = "2098-01-01T00:00:00Z";
  ASSERT_TRUE(client.log_in());
  // Set to the very second of the expiry, which already counts as expired. The first attempt also
  // discards the credential, so the second one finds none.
  client.clock.set_wall(std::chrono::sys_days(std::chrono::year(2098) / 1 / 1));
  EXPECT_EQ(error_of(user.cached_activate_user_inner(kNeverStops)),
            "Token has expired, re-authentication required");
  EXPECT_EQ(error_of(user.cached_activate_user_inner(kNeverStops)), "No cached credentials found");
}

}  // namespace
}  // namespace talvo_sdk::user::v3
