// Two account services side by side: which one is asked, whose error the host gets, and where an older user's
// operations go.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "loopback/older_account.h"
#include "support/files.h"
#include "support/log_of.h"
#include "user/service/test_fixture.h"
#include "utils/text/base64.h"

namespace talvo_sdk::user {
namespace {

using loopback::Gate;
using loopback::Reply;
using testing::ElementsAre;
using types::enums::TelemetryEventType;
using Json = nlohmann::json;

const std::string kCurrentLogin = "POST /api/v1/app/endpoint/authenticate";
const std::string kOlderLogin = "POST /api/agents/authenticate";
const std::string kCurrentVerify = "GET /api/v1/app/installer/*";
const std::string kOlderVerify = "GET /api/installers/*";

struct BothServices : Host {
  BothServices() {
    std::filesystem::create_directory(models_dir);
    workspace.serve(server);
  }

  Result log_in_older() { return service.activate_user("OLD", "7", false, kNeverStops); }
  static std::string text_of(const Result& result) { return result ? "ok" : result.error().text(); }

  loopback::OlderAccount workspace;
};

TEST(Generations, ALoginByKeyFallsBackOnlyForAUserWhomTheCurrentServiceMayNotKnow) {
  const Reply works{.body = loopback::OlderAccount().login("G1-u").dump()};
  const struct {
    std::string current_request;
    int current_status;
    Reply older;
    std::string outcome;
    std::size_t older_requests;
  } cases[] = {
      {kCurrentLogin, 404, works, "ok", 1},
      {kCurrentLogin, 503, works, "ok", 1},
      {kCurrentLogin, 418, works, "ok", 1},
      {kCurrentLogin, 0, works, "ok", 1},
      {kCurrentLogin, 403, works, "User Session Exists", 0},
      {"GET /api/v2/app/endpoint/ep-1", 503, works, "Server Down", 0},
      {kCurrentLogin, 404, {.status = 403}, "User Not Authorized", 1},
      {kCurrentLogin, 404, {.status = 0}, "Invalid Credentials", 1},
      {kCurrentLogin, 503, {.status = 401}, "Server Down", 1},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.current_status);
    BothServices host;
    host.server.on(each.current_request, Reply{.status = each.current_status});
    host.server.on(kOlderLogin, each.older);
    const bool succeeds = each.outcome == "ok";
    EXPECT_EQ(host.text_of(host.log_in()), each.outcome);
    EXPECT_EQ(host.server.requests(kOlderLogin).size(), each.older_requests);
    EXPECT_EQ(host.service.get_portal_version(), succeeds ? PortalVersion::Older : PortalVersion::None);
    EXPECT_THAT(host.events(), ElementsAre(succeeds ? "Activate true" : "Activate false"));
  }
}

TEST(Generations, ALoginTellsWhyTheOlderServiceCouldNotBeAsked) {
  const std::string log = support::log_of([] {
    BothServices host;
    std::filesystem::remove(host.models_dir);
    EXPECT_EQ(
        host.text_of(host.log_in_older()),
        fmt::format("Invalid Credentials (an older account needs models_dir: {}: No such file or directory)",
                    host.models_dir.native()));
    host.server.on(kCurrentLogin, Reply{.status = 503});
    EXPECT_EQ(host.text_of(host.log_in_older()), "Server Down");
  });
  EXPECT_THAT(log, testing::HasSubstr("/models: No such file or directory"));
}

TEST(Generations, ALogoutStopsALoginWithEitherServiceAndNoneFollows) {
  for (const std::string& held : {kCurrentLogin, kOlderLogin}) {
    BothServices host;
    host.server.on(held, Reply{.hold = Gate()});
    auto login = std::async(std::launch::async, [&] { return host.log_in_older(); });
    host.server.wait_for(held);
    EXPECT_FALSE(host.log_out());
    EXPECT_EQ(login.get().error().kind, UserError::UnknownError);
    EXPECT_EQ(host.server.requests(kOlderLogin).size(), held == kOlderLogin ? 1 : 0);
    EXPECT_THAT(host.events(), ElementsAre("Activate false"));
  }
}

TEST(Generations, TheAutomaticLoginFollowsTheLastVerificationThatSucceeded) {
  BothServices host;
  const auto verify = [&] { return host.text_of(host.service.installer_id_verify("i", kNeverStops)); };
  const auto generation_of_login = [&] {
    EXPECT_TRUE(host.service.auto_activate_user(false, kNeverStops));
    const PortalVersion generation = host.service.get_portal_version();
    EXPECT_TRUE(host.log_out());
    return generation;
  };
  host.server.on(kCurrentVerify, Reply{.status = 403});
  EXPECT_EQ(verify(), "ok");
  EXPECT_EQ(generation_of_login(), PortalVersion::Older);

  host.server.on(kOlderVerify, Reply{.status = 404}, Reply{.status = 500});
  EXPECT_EQ(verify(), "User Session Exists");
  EXPECT_EQ(verify(), "Server Down");
  EXPECT_EQ(generation_of_login(), PortalVersion::Older);

  host.account.serve(host.server);
  EXPECT_EQ(verify(), "ok");
  EXPECT_EQ(generation_of_login(), PortalVersion::Current);
  EXPECT_EQ(host.server.requests(kOlderVerify).size(), 3);
}

TEST(Generations, ACachedLoginFallsBackOnlyWithACredentialOfTheOlderService) {
  for (const bool is_older : {true, false}) {
    BothServices host;
    ASSERT_TRUE(host.log_in_older());  // leaves a record in the database
    host.service.handle_shutdown(kNeverStops);
    CredentialStore store = credential_store(host.system_info->user.user_name);
    ASSERT_TRUE(store.load());
    if (!is_older) store.value->compat_version = UserCredential::kCurrentService;
    ASSERT_TRUE(store.save());

    UserService next(host.runtime, host.delivery, types::enums::Environment::Staging, host.services(),
                     {host.directory.path(), host.models_dir, host.dynamic_dir}, host.system_info,
                     messaging::Sender(host.queue));
    EXPECT_EQ(host.text_of(next.cached_activate_user(kNeverStops)), is_older ? "ok" : "Invalid Credentials");
    EXPECT_EQ(host.server.requests("GET /api/v2/app/endpoint/OLD-7").size(), 1);
    if (is_older) {  // the current client has tried in vain, and has kept the credential
      EXPECT_EQ(next.get_access_token(kNeverStops).error().detail, "Not authenticated");
      EXPECT_EQ(next.get_entitled_models({"nc"}, kNeverStops).error().detail, "Not authenticated");
    }
    host.runtime.shut_down();
  }
}

TEST(Generations, AnOlderUsersOperationsGoToTheOlderService) {
  BothServices host;
  host.workspace.models["ncOut"] = {"OB-NC3.0.ONNX.hdf5", "weights"};
  host.workspace.serve(host.server);
  host.server.on("GET /models/*", Reply{.hold = Gate()});
  host.server.on("POST /api/Feedback?api-version=1", Reply{.body = "true"}, Reply{.body = "false"});
  support::write_file(host.directory.path() / "logs" / "TalvoSdk.log", "a line");
  ASSERT_TRUE(host.log_in_older());

  EXPECT_TRUE(host.service.update_endpoint_preferences({"voice", 1}, kNeverStops));
  EXPECT_THAT(host.server.wait_for("PATCH /api/agents/5/preferences", 2).body,
              testing::HasSubstr("AgentVoice"));
  host.service.handle_telemetry_event(TelemetryEventType::ScreenLockEvent, R"({"data":{}})", kNeverStops);
  EXPECT_THAT(host.server.wait_for("POST /v2/track").body, testing::HasSubstr("ScreenLockEvent"));
  EXPECT_FALSE(host.service.submit_onboarding_form({}, kNeverStops));
  EXPECT_TRUE(host.service.submit_feedback(true, "fine", host.directory.path() / "logs", kNeverStops));
  EXPECT_FALSE(host.service.submit_feedback(false, "poor", host.directory.path() / "logs", kNeverStops));
  EXPECT_TRUE(host.service.fetch_selected_models(kNeverStops));
  host.server.wait_for("GET /models/*");
  EXPECT_TRUE(host.log_out());

  EXPECT_THAT(host.events(), ElementsAre("Activate true", "Onboarding false", "Feedback true",
                                         "Feedback false", "AutoUpdateEvent false", "SelectedModels false",
                                         "ModelDownloadStarted false", "Deactivate true"));
  EXPECT_TRUE(std::filesystem::is_empty(host.dynamic_dir));  // the download has ended, and left no empty file
  const Json feedback = Json::parse(host.server.wait_for("POST /api/Feedback").body).at("feedbackDetail");
  EXPECT_EQ(feedback["sentimentType"], "Positive");
  EXPECT_EQ(feedback["workspaceId"], 9);
  EXPECT_THAT(feedback["attachmentName"], testing::EndsWith(".zip"));
  EXPECT_THAT(text::base64_decode(feedback["attachment"].get<std::string>()).value(),
              testing::StartsWith("PK"));
}

TEST(Generations, ALoginWithTheCurrentServiceDiscardsWhatAnOlderUserCouldNotSend) {
  BothServices host;
  host.server.on("GET */proxy-config", Reply{.status = 500});
  const auto report = [&](const char* name) {
    const Json event = {{"data", {{"name", name}}}};
    host.service.handle_telemetry_event(TelemetryEventType::CustomEvent, event.dump(), kNeverStops);
  };
  ASSERT_TRUE(host.log_in_older());
  report("first session");
  ASSERT_TRUE(host.log_out() && host.log_in() && host.log_out());

  host.workspace.serve(host.server);
  ASSERT_TRUE(host.log_in_older());
  report("third session");
  EXPECT_THAT(host.server.wait_for("POST /v2/track").body, testing::HasSubstr("third session"));
}

}  // namespace
}  // namespace talvo_sdk::user
