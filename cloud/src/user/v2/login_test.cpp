// Logins with the older service: by key, by the installation, and from what the last one has left.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "loopback/token.h"
#include "storage/sqlite_storage.h"
#include "support/log_of.h"
#include "user/v2/test_fixture.h"

namespace talvo_sdk::user::v2 {
namespace {

using namespace std::chrono_literals;
using loopback::Reply;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using Json = nlohmann::json;
using Mechanism = types::enums::AuthenticationMechanism;

const std::string kIsLoggedIn = "POST /api/Agents/isloggedin?api-version=3";
const std::string kAutoLogin = "POST /api/agents/5/autologin?api-version=7";

Reply login_with(const Json& changes) {
  Json login = loopback::OlderAccount("42").login("42-7");
  login.merge_patch(changes);
  return {.body = login.dump()};
}

TEST(OlderLogin, FailsForWhatTheServiceSays) {
  const struct {
    std::string request;
    Reply reply;
    std::string outcome;
  } cases[] = {
      {kAuthenticate, {.status = 400}, "Invalid Credentials"},
      {kAuthenticate, {.status = 401}, "Invalid Credentials"},
      {kAuthenticate, {.status = 403}, "User Not Authorized"},
      {kAuthenticate, {.status = 503}, "Server Down"},
      {kAuthenticate, {.status = 0}, "Server Unreachable"},
      {kAuthenticate, login_with({{"createdAt", nullptr}}), "Unknown error"},
      {kAuthenticate,
       login_with({{"success", false}, {"isLoggedIn", true}, {"agentInfo", {{"isDisabled", true}}}}),
       "User Session Exists"},
      {kAuthenticate, login_with({{"agentInfo", {{"isDisabled", true}}}}), "User Disabled"},
      {kAuthenticate, login_with({{"refreshToken", "opaque"}}), "Invalid JWT"},
      {kPreferences, {.status = 500}, "Server Down"},
  };
  for (const auto& each : cases) {
    ConnectedClient client;
    client.server.on(each.request, each.reply);
    EXPECT_THAT(outcome_of(client.log_in()), StartsWith(each.outcome));
  }
}

TEST(OlderLogin, StartsNoTaskWhenThePreferenceIsRefused) {
  ConnectedClient client;
  client.server.on(kPreferences, Reply{.status = 500});
  ASSERT_FALSE(client.log_in());

  // The request of a later login, for another workspace, would come behind that of this one.
  client.workspace.agent["workspaceId"] = 10;
  client.workspace.serve(client.server);
  ASSERT_TRUE(
      client.successor().activate_user_inner("42", "7", Mechanism::UserActivationKey, false, kNeverStops));
  client.server.wait_for("GET /api/workspaces/10/proxy-config");
  EXPECT_THAT(client.server.requests(kProxyConfig), IsEmpty());
}

TEST(OlderLogin, SendsNothingWithoutUsableIdsOrModelsDirectory) {
  ConnectedClient client;
  const auto log_in = [&](const char* group, const char* user, Mechanism mechanism) {
    return outcome_of(client.user.activate_user_inner(group, user, mechanism, false, kNeverStops));
  };
  EXPECT_EQ(log_in("4-2", "7", Mechanism::UserActivationKey), "Credentials are empty or contains '-'");
  EXPECT_EQ(log_in("42", " ", Mechanism::UserActivationKey), "Credentials are empty or contains '-'");
  EXPECT_EQ(log_in("", "", Mechanism::AutoProvisioning), "Installer Id Not Present or Invalid");
  EXPECT_THAT(log_in("42", "7", Mechanism::Google), HasSubstr("Unsupported authentication mechanism"));
  std::filesystem::remove_all(client.directories.model_dir);
  EXPECT_THAT(log_in("42", "7", Mechanism::UserActivationKey), HasSubstr("No such file"));
  EXPECT_THAT(client.server.lines(), IsEmpty());
}

TEST(OlderLogin, NamesTheInstallationAndTheMachinesAccountWhenItIsAutomatic) {
  ConnectedClient client;
  services::ServiceTable services = client.services();
  services.legacy_api_key = "anonymous";
  UserV2& user =
      client.others.emplace_back(client.runtime, client.delivery, client.kEnvironment, services,
                                 client.directories, client.system_info, messaging::Sender(client.queue));
  const auto verified = user.installer_id_verify_inner("a/b", kNeverStops).value();
  EXPECT_TRUE(verified.success);
  EXPECT_EQ(verified.installer_id, "a/b");
  EXPECT_EQ(verified.group_id, "42");
  EXPECT_EQ(verified.app_config.endpoint_authentication_mode.mode, Mechanism::AutoProvisioning);
  const auto verification = client.server.wait_for("GET /api/installers/a%2Fb/verify?api-version=6");
  EXPECT_EQ(verification.body, "null");
  EXPECT_EQ(verification.header("x-talvo-api-key"), "anonymous");

  ASSERT_TRUE(user.activate_user_inner("", "", Mechanism::AutoProvisioning, true, kNeverStops));
  const std::string name = client.system_info->user.user_name;
  EXPECT_EQ(
      client.server.wait_for(kAuthenticate).body,
      R"({"skipLastLoginCheck":true,"activationMechanism":"AA","appVersion":"2.0.1","installerId":"a/b",)"
      R"("licenseKey":"42-)" +
          name + R"(_NA","machineName":"HOST","sysDomainName":"NA","sysUsername":")" + name +
          R"(","sysUserProfileType":"LocalOrWorkgroup","models":{"at":"AT2.1.OV.hdf5","ncIn":"","ncOut":""},)"
          R"("osType":"unknown"})");
  EXPECT_EQ(client.server.wait_for(kProxyConfig).header("x-talvo-api-key"), "anonymous");
}

TEST(OlderLogin, KeepsItsTokensOutOfTheLog) {
  const std::string token = loopback::token_for("42-7", 1min);
  const std::string log = support::log_of([&] {
    ConnectedClient client;
    client.workspace.access_token = token;
    client.workspace.app["downloadUrl"] = "https://cdn/app?SECRET";
    client.workspace.models["at"] = {"AT3.0.OV.hdf5", "weights"};
    client.workspace.serve(client.server);
    EXPECT_TRUE(client.log_in());
    EXPECT_TRUE(client.user.select_models(kNeverStops));
  });
  EXPECT_THAT(log, HasSubstr("UserV2: User ReActivate resp"));
  EXPECT_THAT(log, testing::Not(testing::AnyOf(HasSubstr(token.substr(0, 40)), HasSubstr("SECRET"))));
}

// ---- The cached login

TEST(OlderCachedLogin, BringsBackTheAgentWithTheModelsAndTheSwitchOfTheLastRun) {
  ConnectedClient client;
  client.workspace.model_type = "AT";
  client.workspace.serve(client.server);
  ASSERT_TRUE(client.log_in());
  EXPECT_EQ(outcome_of(client.user.cached_activate_user_inner(kNeverStops)), "User Session Exists");
  ASSERT_TRUE(client.user.update_endpoint_preferences_inner({"isNcSynthEnabled", false}, kNeverStops));
  support::write_file(client.directories.dyn_models_dir / "AT3.0.OV.hdf5");
  client.user.models().set_selected_models(
      {client.user.models().model_info_from_filename("AT3.0.OV.hdf5").value()});
  client.user.save_user_info();

  client.workspace.agent["agentName"] = "Renamed";
  client.workspace.serve(client.server);
  UserV2& next = client.successor();
  const auto login = next.cached_activate_user_inner(kNeverStops);
  ASSERT_TRUE(login) << outcome_of(login);
  EXPECT_EQ(login->user.first_name, "Renamed");
  EXPECT_FALSE(login->preferences.is_nc_synthesis_enabled);
  EXPECT_EQ(next.models().get_selected_models().size(), 1);
  EXPECT_EQ(client.server.wait_for(kIsLoggedIn).body,
            R"({"workspaceKey":"42","loginId":"42-7","machineName":"HOST"})");
  EXPECT_EQ(client.body_of(kAutoLogin)["models"]["at"], "AT3.0.OV.hdf5");
  EXPECT_EQ(client.server.requests(kPreferences).size(), 3);
}

TEST(OlderCachedLogin, FailsWithoutAMessageForEachThingThatSpeaksAgainstIt) {
  using Change = std::function<void(ConnectedClient&)>;
  const auto stored = [](const Json& changes) -> Change {
    return [=](ConnectedClient& client) {
      const auto database = storage::SqliteStorage::open(client.directory.path()).value();
      Json record = Json::parse(database->read("v2_user_info").value().value());
      record.merge_patch(changes);
      EXPECT_TRUE(database->write("v2_user_info", record.dump()));
    };
  };
  const auto answered = [](const std::string& request, const Reply& reply) -> Change {
    return [=](ConnectedClient& client) { client.server.on(request, reply); };
  };
  const auto state = [](bool is_logged_in) {
    const Json reply = {
        {"success", true}, {"isLoggedIn", is_logged_in}, {"isDisabled", true}, {"lastMachine", ""}};
    return Reply{.body = reply.dump()};
  };
  const std::pair<Change, std::string> cases[] = {
      {[](auto& client) {
         client.log_out();
         client.take_messages();
       },
       "No cached credentials found"},
      {[](auto& client) { (void)credential_store(client.system_info->user.user_name).clear(); },
       "No cached credentials found"},
      {stored({{"ModelType", "nc"}}), "No cached credentials found"},
      {stored({{"LoginId", "42-another"}}), "No cached credentials found"},
      {stored({{"AgentInfo", {{"agentPreferences", {{"isAutoLoginEnabled", false}}}}}}), "User Disabled"},
      {answered(kIsLoggedIn, state(true)), "User Session Exists"},
      {answered(kIsLoggedIn, state(false)), "User Disabled"},
      {[](auto& client) { client.clock.set_wall(client.clock.wall_now() + 31 * 24h); },
       "Token has expired, re-authentication required"},
      {answered(kAutoLogin, {.status = 403}), "User Not Authorized"},
      {answered(kAutoLogin, login_with({{"agentInfo", {{"isDisabled", true}}}})), "User Disabled"},
  };
  for (const auto& [change, outcome] : cases) {
    ConnectedClient client;
    ASSERT_TRUE(client.log_in());
    client.user.set_is_activated(false);
    change(client);
    EXPECT_EQ(outcome_of(client.user.cached_activate_user_inner(kNeverStops)), outcome);
    EXPECT_THAT(client.take_messages(), IsEmpty());
  }
}

}  // namespace
}  // namespace talvo_sdk::user::v2
