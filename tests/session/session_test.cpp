// A user's sessions as the engine half sees them. The clock is the real one, and so is the log: it begins and
// ends once in a process, with the first SDK.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bridge/talvo_sdk.h"
#include "loopback/demo_account.h"
#include "support/fake_engine_end.h"
#include "support/files.h"
#include "support/temporary_directory.h"

namespace talvo_sdk::xlink {
namespace {

using loopback::Gate;
using loopback::Reply;
using std::chrono::steady_clock;
using testing::HasSubstr;
using testing::Not;

const std::string kHeartbeat = "GET /api/v1/app/groups/G1/endpoint/ep-1/heartbeat";
const std::string kLogout = "POST /oauth2/uak/logout";
const std::string kModelName = "OB-NC3.0.ONNX.hdf5";
const std::string kModel = "GET /models/" + kModelName;

// An SDK whose services are all at home.
struct Sdk {
  // The account's replies are in the server and both variables in the environment before new_sdk
  // is called, so whatever the SDK reads or requests from its start on is already in place.
  Sdk() {
    account.settings["hbFrequencyInSeconds"] = 1;
    // The word that tests look for in the log. The first test also puts it into the API key and
    // the feedback, so one search covers all three.
    account.refresh_token = "SECRET";
    account.serve(server);
    setenv("TALVO_SERVICES", server.services_file().c_str(), 1);
    setenv("TALVO_LOG", "trace", 1);
    sdk = new_sdk({.logs_dir = directory.path() / "logs",
                   .config_dir = directory.path(),
                   .model_dir = directory.path(),
                   .dyn_models_dir = downloads})
              .value();
    sdk->set_event_callback(engine.callback());
  }

  // The version in the settings and the key in releases must agree, here 3.0. The account is then
  // served again so that the server answers with the change.
  void release(const std::string& model) {
    account.settings["ncConfiguration"]["outboundModelVersion"] = "3.0";
    account.releases["3.0"] = {kModelName, model};
    account.serve(server);
  }

  TalvoSDK* operator->() const { return sdk.get(); }
  bool tells(const std::string& event) { return engine.events.AwaitValue(event); }

  // Joins the files in whatever order the directory gives them, so the result is good for
  // searching, not for comparing the order of lines across files.
  std::string log() const {
    std::string log;
    for (const auto& file : std::filesystem::directory_iterator(directory.path() / "logs")) {
      std::ifstream lines(file.path());
      log.append(std::istreambuf_iterator(lines), {});
    }
    return log;
  }

  const support::TemporaryDirectory directory;
  const std::filesystem::path downloads = directory.path() / "downloads";
  loopback::Server server;
  loopback::DemoAccount account;
  support::FakeEngine engine;
  // Declared last and so destroyed first: while the SDK ends, the engine end, the server and the
  // directory still exist.
  std::unique_ptr<TalvoSDK> sdk;
};

TEST(Session, LeadsFromTheLoginToTheLogout) {
  Sdk sdk;
  const ActivationEventData login = sdk->activate_api_key("SECRET KEY");
  ASSERT_TRUE(login.success) << login.message;
  EXPECT_EQ(login.user.id, "agent.one");
  EXPECT_EQ(sdk->get_portal_version(), 2);
  EXPECT_NE(sdk->get_access_token(), "");

  // The login has already reported agent.one, so the new name can only come from a later reply. At
  // one heartbeat a second the wait is short.
  sdk.account.details["userId"] = "agent.two";
  sdk.account.details["lastUpdatedAt"] = "2025-02-02T00:00:00Z";
  sdk.account.serve(sdk.server);
  EXPECT_TRUE(sdk.tells("heartbeat_event_notify agent.two"));

  sdk->submit_feedback(true, "SECRET words");
  EXPECT_TRUE(sdk.tells("feedback_event_notify true"));
  const std::string feedback = sdk.server.wait_for("POST /api/v1/app/groups/G1/endpoint/ep-1/feedback").body;
  EXPECT_THAT(feedback, HasSubstr("SECRET words"));
  EXPECT_THAT(feedback, HasSubstr("TalvoSdk."));

  sdk->deactivate_user();
  EXPECT_TRUE(sdk.tells("deactivation_event_notify Unknown error:'User initiated deactivation' occurred"));
  EXPECT_EQ(sdk->get_portal_version(), 0);

  sdk->activate_user("G1", "agent.one", false);
  EXPECT_TRUE(sdk.tells("activation_event_notify true"));
  sdk.server.on(kHeartbeat, Reply{.status = 400,
                                  .body = R"({"statusCode":400,"errorCode":"GROUP_MIGRATED","message":""})"});
  EXPECT_TRUE(sdk.tells("deactivation_event_notify User Group Has Changed"));

  // Ends the SDK before its log is read. The search for an expected message comes first, since an
  // empty log would pass the search for SECRET as well.
  sdk.sdk.reset();
  EXPECT_THAT(sdk.log(), HasSubstr("Got message Activate"));
  EXPECT_THAT(sdk.log(), Not(HasSubstr("SECRET")));
}

// All requests of a disabled user are refused, some of them at the same time.
TEST(Session, TellsOnceWhyTheServiceHasEndedIt) {
  Sdk sdk;
  ASSERT_TRUE(sdk->activate_api_key("K").success);
  const Reply refusal{.status = 403,
                      .body = R"({"statusCode":403,"errorCode":"USER_DISABLED","message":""})"};
  for (const char* request : {"GET /api/*", "POST /api/v1/groups/*", "POST /oauth2/api-key/login"}) {
    sdk.server.on(request, refusal);
  }
  {
    // The threads are joined at the end of this block, so the test goes on only after all four
    // have seen portal version 0, the sign that the session is over.
    std::vector<std::jthread> callers;
    for (int i = 0; i < 4; ++i) {
      callers.emplace_back([&] {
        while (sdk->get_portal_version() != 0) EXPECT_FALSE(sdk->get_entitled_models({"nc"}));
      });
    }
  }
  ASSERT_TRUE(sdk.tells("deactivation_event_notify User Disabled"));

  // Puts the account's replies back in place of the refusals, or the second login would be refused
  // too.
  sdk.account.serve(sdk.server);
  ASSERT_TRUE(sdk->activate_api_key("K").success);
  sdk->deactivate_user();
  EXPECT_TRUE(sdk.tells("deactivation_event_notify Unknown error:'User initiated deactivation' occurred"));
  const auto events = sdk.engine.events.All();
  // One deactivation for each of the two sessions: the refusal and the logout. If two callers had
  // each reported the refusal, there would be three.
  EXPECT_EQ(
      std::ranges::count_if(events, [](const auto& event) { return event.starts_with("deactivation"); }), 2);
}

TEST(Session, FinishesTheDownloadOfAnEarlierProcess) {
  Sdk sdk;
  // The two parts differ in their letters, so a rest that is appended at the wrong place, or a
  // part that is fetched twice, shows in the comparison of the contents.
  const std::string model = std::string(1000, 'a') + std::string(500, 'b');
  sdk.release(model);
  // The first 1000 of 1500 bytes are already there, hence the expected range "bytes=1000-", which
  // asks for the 500 that are missing.
  support::write_file(sdk.downloads / (kModelName + ".tmp"), model.substr(0, 1000));

  sdk->activate_user("G1", "agent.one", false);
  const std::string ready = "model_ready_event_notify " + (sdk.downloads / kModelName).native();
  ASSERT_TRUE(sdk.tells(ready));
  sdk.sdk.reset();

  std::vector<std::string> events = sdk.engine.events.All();
  // How many health checks come depends on timing, so all of them are removed before the exact
  // sequence is compared.
  std::erase(events, "health_check_event_notify true");
  EXPECT_THAT(events,
              testing::ElementsAre("activation_event_notify true", "process_selected_models 1", ready));
  ASSERT_EQ(sdk.server.requests(kModel).size(), 1);
  EXPECT_EQ(sdk.server.wait_for(kModel).header("Range"), "bytes=1000-");
  EXPECT_EQ(support::content_of(sdk.downloads / kModelName), model);
  EXPECT_FALSE(exists(sdk.downloads / (kModelName + ".tmp")));
  EXPECT_THAT(sdk.log(), Not(HasSubstr("SECRET")));
}

// Without its stop each of these requests would take half a minute.
TEST(Session, EndsAtOnceWithTheSdk) {
  for (const std::string& request : {std::string("POST /api/v1/app/endpoint/authenticate"), kHeartbeat,
                                     kLogout, std::string("POST */get-model-releases"), kModel}) {
    SCOPED_TRACE(request);
    Sdk sdk;
    sdk.release("weights");
    sdk.server.on(request, Reply{.hold = Gate()});
    sdk->activate_user("G1", "agent.one", false);
    // When the held request is the one that arrives first, the activation is stuck in it and no
    // event can be awaited. Otherwise the activation must succeed, and a logout has to be asked
    // for, as it doesn't come by itself.
    if (request != sdk.server.wait_for("*").line()) {
      EXPECT_TRUE(sdk.tells("activation_event_notify true"));
      if (request == kLogout) sdk->deactivate_user();
    }
    // The request must have reached the server before the SDK is reset, or the test would measure
    // an end with nothing under way.
    sdk.server.wait_for(request);
    const auto start = steady_clock::now();
    sdk.sdk.reset();
    EXPECT_LT(steady_clock::now() - start, std::chrono::seconds(5));
  }
}

}  // namespace
}  // namespace talvo_sdk::xlink
