// The actor between a fake user service and a fake engine half: what it passes on, in which order, and how it
// ends while work is in progress.
#include "sdk/sdk_impl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "loopback/server.h"
#include "support/account_setup.h"
#include "support/event.h"
#include "support/fake_engine_end.h"
#include "support/fake_user_service.h"
#include "support/log_of.h"
#include "support/manual_clock.h"
#include "support/temporary_directory.h"
#include "telemetry/service/telemetry_service.h"
#include "user/service/user_service.h"
#include "utils/http/http_client.h"

namespace talvo_sdk::sdk {
namespace {

using namespace std::chrono_literals;
using messaging::Messages;
using support::Event;
using support::FakeEngine;
using support::FakeUser;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using user::UserError;
using Result = FakeUser::Result;

const Result kFailed = Unexpected<UserError>(UserError::ServerDown);

// A refusal. What the calling task logs about it has been logged when its thread's end is noted.
support::Received<std::string> ended_threads;
Result fail_and_note_thread_end(const std::string&, const std::stop_token&) {
  struct Note {
    ~Note() { ended_threads.Add("thread"); }
  };
  thread_local const Note note;
  return kFailed;
}

struct Actor {
  explicit Actor(tasks::Clock& clock = tasks::Clock::real(), const services::ServiceTable& services = {})
      : sdk(std::make_unique<SdkImpl>(types::structs::SdkInitConfig{.logs_dir = "/logs"}, services,
                                      user.maker(), clock)) {
    sdk->set_event_callback(engine.callback());
    ended_threads.Clear();
  }

  FakeUser user;
  FakeEngine engine;
  std::unique_ptr<SdkImpl> sdk;
};

// The last three wait for the answer, the others are tasks.
struct Operation {
  std::function<void(SdkImpl&)> start;
  const char* call;     // what the user service is asked
  const char* failure;  // what the log says when it refuses
};
const Operation kOperations[] = {
    {[](SdkImpl& sdk) { sdk.installer_id_verify("i"); }, "installer_id_verify i",
     "Failed to verify installer id"},
    {[](SdkImpl& sdk) { sdk.cached_activate_user(); }, "cached_activate_user",
     "Failed to activate user from cached credentials"},
    {[](SdkImpl& sdk) { sdk.auto_activate_user(true); }, "auto_activate_user true",
     "Failed to auto-activate user"},
    {[](SdkImpl& sdk) { sdk.activate_user("g", "a", false); }, "activate_user g a false",
     "Failed to activate user"},
    {[](SdkImpl& sdk) { sdk.send_email_passcode("a@b"); }, "send_email_passcode a@b",
     "Failed to send passcode to email"},
    {[](SdkImpl& sdk) { sdk.verify_email_passcode("1", true); }, "verify_email_passcode 1 true",
     "Failed to verify passcode"},
    {[](SdkImpl& sdk) { sdk.oauth2_authenticate({.mechanism = 9, .code = "c"}); },
     "oauth2_authenticate Unknown c", "Failed to OAuth2 authenticate"},
    {[](SdkImpl& sdk) { sdk.deactivate_user(); },
     "deactivate_user Unknown error:'User initiated deactivation' occurred", "Failed to deactivate user"},
    {[](SdkImpl& sdk) { sdk.submit_onboarding_form({.first_name = "f"}); }, "submit_onboarding_form f",
     "Failed to submit onboarding form"},
    {[](SdkImpl& sdk) { sdk.update_endpoint_preferences({.preference_key = "k", .bool_value = true}); },
     R"(update_endpoint_preferences {"preferenceKey":"k","newValue":true,"reason":"","updatedBy":""})",
     "Failed to update endpoint preferences"},
    {[](SdkImpl& sdk) { sdk.submit_feedback(true, "d"); }, "submit_feedback true d /logs",
     "Failed to Submit Feedback"},
    {[](SdkImpl& sdk) { EXPECT_EQ(sdk.get_access_token(), ""); }, "get_access_token",
     "Failed to get the access token"},
    {[](SdkImpl& sdk) {
       EXPECT_FALSE(sdk.get_entitled_models({"a", "b"}));
     },
     "get_entitled_models a b", "Failed to get entitled models"},
    {[](SdkImpl& sdk) {
       const xlink::ActivationEventData failed = sdk.activate_api_key("k");
       EXPECT_FALSE(failed.success);
       EXPECT_EQ(failed.error_type, types::enums::SdkErrorKind::ServerUnreachable);
       EXPECT_EQ(failed.message, "Server Down");
     },
     "activate_api_key k", "Failed to activate user via API key"},
};

constexpr int kTasks = std::size(kOperations) - 3;

TEST(SdkImpl, AsksTheUserServiceAndLogsWhatFails) {
  const std::string log = support::log_of([] {
    Actor actor;
    actor.user.answer = fail_and_note_thread_end;
    for (const Operation& operation : kOperations) {
      operation.start(*actor.sdk);
      EXPECT_TRUE(actor.user.calls.AwaitValue(operation.call)) << operation.call;
    }
    EXPECT_TRUE(ended_threads.AwaitValue("thread", kTasks));
  });
  for (const Operation& operation : kOperations) {
    EXPECT_THAT(log, HasSubstr("[ERROR] SdkImpl: " + std::string(operation.failure) + ": Server Down\n"));
  }
}

TEST(SdkImpl, SendsPreferencesInTheOrderOfTheCalls) {
  Actor actor;
  Event all_called;
  actor.user.answer = [&](const std::string&, const std::stop_token&) {
    EXPECT_TRUE(all_called.wait());
    return kFailed;
  };
  constexpr std::size_t kChanges = 200;
  for (std::size_t i = 0; i < kChanges; ++i)
    actor.sdk->update_endpoint_preferences({.preference_key = std::to_string(i)});
  EXPECT_EQ(actor.user.calls.Await(1).size(), 1);
  all_called.set();
  const std::vector<std::string> calls = actor.user.calls.Await(kChanges);
  ASSERT_EQ(calls.size(), kChanges);
  for (std::size_t i = 0; i < kChanges; ++i) EXPECT_THAT(calls[i], HasSubstr(fmt::format(R"(Key":"{}")", i)));
  actor.sdk.reset();
}

// As when the system has none left: whoever waits for an outcome must hear of it.
TEST(SdkImpl, AsksWithoutAThreadForTheFailure) {
  Actor actor;
  actor.user.answer = [](const std::string& call, const std::stop_token& stop) {
    EXPECT_TRUE(stop.stop_requested() || call == "handle_shutdown") << call;
    return kFailed;
  };
  actor.sdk->request_stop();  // no task begins after this
  for (int i = 0; i < kTasks; ++i) {
    kOperations[i].start(*actor.sdk);
    EXPECT_EQ(actor.user.calls.All().back(), kOperations[i].call);
  }
  actor.sdk->get_call_list(5);
  actor.sdk->get_call_insights("x");
  actor.sdk->update_call_insights("x", {});
  EXPECT_TRUE(actor.engine.events.AwaitValue("call_list_event_notify false 0"));
  EXPECT_TRUE(actor.engine.events.AwaitValue("call_insights_event_notify x false"));
  EXPECT_TRUE(actor.engine.events.AwaitValue("call_insights_update_event_notify x false"));
}

TEST(SdkImpl, ReturnsWhatTheUserServiceAnswers) {
  Actor actor;
  EXPECT_EQ(actor.sdk->get_access_token(), "token");
  EXPECT_EQ(actor.sdk->get_portal_version(), 2);
  EXPECT_EQ(actor.sdk->get_entitled_models({})->size(), 2);
  EXPECT_TRUE(actor.sdk->activate_api_key("k").success);
}

TEST(SdkImpl, PassesMessagesOnInTheirOrder) {
  Actor actor;
  const messaging::Sender& sender = *actor.user.sender;
  sender.post(Messages::InstallerIdVerify{{{{.success = true}}}});
  sender.post(Messages::Activate{{}});
  sender.post(Messages::Activate{{{{.success = true}}}});
  sender.post(Messages::EmailPasscode{{}});
  sender.post(Messages::HeartBeat{{{.user = {.id = "u"}}}});
  sender.post(Messages::HealthCheck{{{true}}});
  sender.post(Messages::Feedback{{{true}}});
  sender.post(Messages::Onboarding{{}});
  sender.post(Messages::AutoUpdateEvent{{{.version = "3"}}});
  sender.post(Messages::SelectedModels{{{std::vector<types::structs::ModelInfo>(2)}}});
  sender.post(Messages::ModelDownloadStarted{"m\""});
  sender.post(Messages::ModelDownloadFailed{"m", "gone"});
  sender.post(Messages::ModelReady{{{.destination_path = "/d/m"}}});
  sender.post(Messages::ModelReady{{}});
  sender.post(Messages::CallInsightsUpdate{"c", {}});
  sender.post(Messages::ShouldDeactivate{UserError::SessionExpired});
  sender.post(Messages::Deactivate{{{{.message = "bye"}}}});
  actor.sdk->send_telemetry_event(200, "{}");
  actor.sdk->publish_transcripts("[]");
  actor.sdk->notify_qsi_drain("c");
  ASSERT_TRUE(actor.user.calls.AwaitValue("notify_qsi_drain c"));

  EXPECT_THAT(
      actor.engine.events.All(),
      ElementsAre("installer_id_event_notify true", "activation_event_notify false",
                  "activation_event_notify true", "send_passcode_event_notify false",
                  "heartbeat_event_notify u", "health_check_event_notify true", "feedback_event_notify true",
                  "onboarding_event_notify false", "auto_update_event_notify 3", "process_selected_models 2",
                  "model_ready_event_notify /d/m", "model_ready_event_notify ",
                  "call_insights_update_event_notify c false", "deactivation_event_notify bye"));
  const std::string download = "handle_telemetry_event CustomEvent {\"data\":{\"name\":\"ModelDownload";
  EXPECT_THAT(actor.user.calls.All(), ElementsAre("fetch_selected_models", "fetch_selected_models",
                                                  download + R"(Started","properties":{"FileName":"m\""}}})",
                                                  download + R"(Failed","properties":{"FileName":"m"}}})",
                                                  download + R"(Succeeded","properties":{"FileName":"m"}}})",
                                                  download + R"(Succeeded","properties":{"FileName":""}}})",
                                                  "deactivate_user Your session has expired, sign in again",
                                                  "handle_telemetry_event CustomEvent {}",
                                                  "publish_transcripts []", "notify_qsi_drain c"));
}

TEST(SdkImpl, LetsTheCloudHalfReportWhileTheEngineHalfFillsTheQueue) {
  const std::string log = support::log_of([] {
    Event open;
    Actor actor;
    const messaging::Sender& sender = *actor.user.sender;
    actor.engine.on_event = [&](const std::string& event) {
      if (event == "feedback_event_notify true") open.wait();
    };
    actor.user.answer = [&](const std::string& call, const std::stop_token&) {
      if (call.starts_with("deactivate_user")) sender.post(Messages::Deactivate{{{{.message = "out"}}}});
      return Result();
    };
    sender.post(Messages::Feedback{{{true}}});
    ASSERT_TRUE(actor.engine.events.AwaitValue("feedback_event_notify true"));
    for (int i = 0; i < 1024; ++i) actor.sdk->send_telemetry_event(10, "{}");
    sender.post(Messages::ShouldDeactivate{UserError::SessionExpired});
    std::jthread engine([&] { actor.sdk->notify_qsi_drain("c"); });
    open.set();
    EXPECT_TRUE(actor.engine.events.AwaitValue("deactivation_event_notify out"));
    EXPECT_TRUE(actor.user.calls.AwaitValue("notify_qsi_drain c"));
  });
  EXPECT_THAT(log, HasSubstr("[WARN ] SdkImpl: Message channel near capacity (free=128/1024) while posting "
                             "TelemetryEvent(CustomEvent)\n"));
  EXPECT_THAT(log, Not(HasSubstr("free=129")));
}

// A login or logout that follows would otherwise overtake it.
TEST(SdkImpl, HandsUsageOnWhileItsLoopIsBusy) {
  Event done;
  Actor actor;
  actor.user.answer = [&](const std::string& call, const std::stop_token&) {
    if (call == "notify_qsi_drain c") done.wait();
    return Result();
  };
  actor.sdk->notify_qsi_drain("c");
  actor.sdk->send_telemetry_event(16, "{}");
  actor.sdk->send_telemetry_event(0, "{}");
  EXPECT_THAT(actor.user.calls.All(), Contains("handle_telemetry_event RawUsageEvent {}"));
  const std::string start = "handle_telemetry_event ApplicationStart {}";
  EXPECT_THAT(actor.user.calls.All(), Not(Contains(start))) << "the caller would wait for the database";
  done.set();
}

TEST(SdkImpl, SurvivesWhatOthersThrow) {
  Actor actor;
  actor.engine.on_event = [](const std::string&) { throw 1; };
  actor.user.answer = [](const std::string&, const std::stop_token&) -> Result { throw std::bad_alloc(); };
  actor.user.sender->post(Messages::Activate{{{{.success = true}}}});
  actor.user.sender->post(Messages::HeartBeat{{}});
  actor.sdk->cached_activate_user();
  EXPECT_TRUE(actor.user.calls.AwaitValue("cached_activate_user"));
  EXPECT_TRUE(actor.engine.events.AwaitValue("heartbeat_event_notify "));
  EXPECT_FALSE(actor.sdk->get_entitled_models({}));
  actor.sdk.reset();
  EXPECT_THAT(actor.user.calls.All(), Contains("handle_shutdown"));
}

TEST(SdkImpl, FetchesCallsFromTheDashboard) {
  loopback::Server server;
  server.on("GET *calls/history*", loopback::Reply{.body = R"({"calls":[{}]})"});
  server.on("GET *calls/x*", loopback::Reply{.body = "{}"});
  server.on("PATCH *calls/x/*", loopback::Reply(), loopback::Reply{.status = 404});
  services::ServiceTable services;
  services.replaced[services::Service::Dashboard] = server.url();
  support::Event asked;  // before the loop hears of the login
  Actor actor(tasks::Clock::real(), services);
  actor.engine.on_event = [&](const std::string& event) {
    if (event.starts_with("health_check")) asked.wait();
  };

  actor.sdk->get_call_list(5);
  EXPECT_TRUE(actor.engine.events.AwaitValue("call_list_event_notify false 0")) << "nobody is logged in";
  actor.user.sender->post(Messages::HealthCheck{});
  actor.user.sender->post(Messages::PortalAuthUpdate{{{"g", "a", "token"}}});
  actor.sdk->get_call_list(5);
  actor.sdk->cached_activate_user();
  ASSERT_TRUE(actor.user.calls.AwaitValue("cached_activate_user")) << "by now the first task has begun too";
  asked.set();
  EXPECT_TRUE(actor.engine.events.AwaitValue("call_list_event_notify true 1"));
  actor.sdk->get_call_insights("x");
  EXPECT_TRUE(actor.engine.events.AwaitValue("call_insights_event_notify x true"));
  actor.sdk->update_call_insights("x", {});
  server.wait_for("PATCH *");
  actor.sdk->update_call_insights("x", {});
  EXPECT_TRUE(actor.engine.events.AwaitValue("call_insights_update_event_notify x false"));
  EXPECT_EQ(actor.engine.events.All().size(), 5) << "a successful update is not told";
}

// ---- Model checks

TEST(SdkImpl, RetriesAModelCheck) {
  const std::string log = support::log_of([] {
    support::ManualClock clock;
    Actor actor(clock);
    actor.user.answer = fail_and_note_thread_end;
    actor.sdk->request_model_check();
    for (const auto delay : {15s, 30s, 60s}) {
      ASSERT_TRUE(clock.await_sleeper(delay));
      clock.advance(delay);
    }
    EXPECT_TRUE(ended_threads.AwaitValue("thread"));
  });
  const std::string check = "SdkImpl: request_model_check ";
  for (const std::string& line :
       {"[ERROR] " + check + "failed: Server Down", "[INFO ] " + check + "retry 1/3 in 15s",
        "[ERROR] " + check + "retry 1/3 failed: Server Down", "[INFO ] " + check + "retry 3/3 in 60s",
        "[ERROR] " + check + "exhausted all retries, will rely on heartbeat"}) {
    EXPECT_THAT(log, HasSubstr(line + "\n"));
  }
}

TEST(SdkImpl, RunsOneModelCheckAtATime) {
  constexpr int kChecks = 50;
  support::ManualClock clock;
  Actor actor(clock);
  actor.user.answer = fail_and_note_thread_end;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < kChecks; ++i) threads.emplace_back([&] { actor.sdk->request_model_check(); });
  }
  ASSERT_TRUE(ended_threads.AwaitValue("thread", kChecks - 1));
  for (const auto delay : {15s, 30s, 60s}) {
    ASSERT_TRUE(clock.await_sleeper(delay));
    clock.advance(delay);
  }
  ASSERT_TRUE(ended_threads.AwaitValue("thread", kChecks));
  EXPECT_EQ(actor.user.calls.All().size(), kChecks + 3);
}

// Links are signed for an hour or so, and may have expired when the group's hours come.
TEST(SdkImpl, AsksForANewLinkToAModelThatHadToWait) {
  support::AccountSetup setup;
  setup.clock.set_wall(std::chrono::floor<std::chrono::days>(setup.clock.wall_now()));
  setup.account.settings.update({{"timezone", "UTC"}, {"hbFrequencyInSeconds", 86'400}});
  setup.account.settings["downloadPreferences"].update({{"startTime", "00:10"}, {"endTime", "01:00"}});
  setup.account.settings["ncConfiguration"]["outboundModelVersion"] = "3.0";
  setup.account.releases["3.0"] = {"OB-NC3.0.ONNX.hdf5", "weights"};
  setup.account.serve(setup.server);
  const loopback::Reply expired{.status = 403};
  setup.server.on("GET /models/*", expired, expired, expired, expired, loopback::Reply{.body = "weights"});

  const user::Directories directories{setup.directory.path(), setup.directory.path() / "models",
                                      setup.directory.path() / "dynamic"};
  FakeEngine engine;
  SdkImpl sdk(
      {}, setup.services(),
      [&](tasks::Runtime& runtime, telemetry::Delivery& delivery, messaging::Sender sender) {
        return std::make_unique<user::UserService>(runtime, delivery, types::enums::Environment::Staging,
                                                   setup.services(), directories, setup.system_info,
                                                   std::move(sender));
      },
      setup.clock);
  sdk.set_event_callback(engine.callback());
  sdk.activate_user("G1", "u", false);
  ASSERT_TRUE(setup.clock.await_sleeper(30s));

  // All machines of a group ask at once, and the service can't cope.
  const std::string releases = "POST /api/v1/groups/G1/get-model-releases";
  const std::size_t asked = setup.server.requests(releases).size();
  loopback::Gate gate;
  setup.server.on(releases, loopback::Reply{.status = 503, .hold = gate});
  setup.clock.advance(10min);
  setup.server.wait_for(releases, asked + 1);
  sdk.send_email_passcode("");
  EXPECT_TRUE(engine.events.AwaitValue("send_passcode_event_notify false")) << "nothing else waits meanwhile";
  setup.account.serve(setup.server);
  gate.open();
  ASSERT_TRUE(setup.clock.await_sleeper(15s));
  setup.clock.advance(15s);
  EXPECT_TRUE(engine.events.AwaitValue("model_ready_event_notify " +
                                       (directories.dyn_models_dir / "OB-NC3.0.ONNX.hdf5").native()));
}

// ---- The end

// The clock stands still, so nothing here ends by a time-out.
TEST(SdkImpl, EndsWhileServicesNeverAnswer) {
  loopback::Server server;
  server.on("GET *", loopback::Reply{.hold = loopback::Gate()});
  const http::HttpClient client("test", {});
  support::ManualClock clock;
  Actor actor(clock);
  actor.user.answer = [&](const std::string& call, const std::stop_token& stop) {
    if (call == "handle_shutdown" || call.starts_with("handle_telemetry_event")) return Result();
    const auto reply = client.request<json::Any>({.url = server.url("/" + call)}, stop);
    EXPECT_TRUE(!reply && reply.error().is_cancelled()) << call;
    return kFailed;
  };
  actor.sdk->cached_activate_user();
  std::jthread caller([&sdk = *actor.sdk] { EXPECT_EQ(sdk.get_access_token(), ""); });
  actor.user.sender->post(Messages::HeartBeat{{}});
  server.wait_for("GET /cached_activate_user");
  server.wait_for("GET /get_access_token");
  server.wait_for("GET /fetch_selected_models");

  // What the engine half has reported by now is not lost.
  for (int i = 0; i < 1000; ++i) actor.sdk->send_telemetry_event(10, std::to_string(i));
  actor.sdk.reset();
  EXPECT_THAT(actor.user.calls.All(), Contains("handle_telemetry_event CustomEvent 999"));
  EXPECT_EQ(actor.user.calls.All().back(), "handle_shutdown");
}

TEST(SdkImpl, GivesTheUserServiceTenSecondsToSaveTheSession) {
  support::ManualClock clock;
  Event saving;
  Actor actor(clock);
  actor.user.answer = [&](const std::string&, const std::stop_token& stop) {
    EXPECT_FALSE(stop.stop_requested());
    saving.set();
    tasks::Clock::real().sleep_for(tasks::Clock::kLongestDelay, stop);
    return Result();
  };
  std::jthread time([&] {
    EXPECT_TRUE(clock.await_sleeper(10s));
    EXPECT_TRUE(saving.wait());
    clock.advance(10s);
  });
  actor.sdk.reset();
}

// A user service whose last act is to send an event, which takes half a second to build.
struct Reporter final : support::FakeUserService {
  Reporter(FakeUser& user, telemetry::Delivery& delivery, support::ManualClock& clock, const std::string& url,
           const telemetry::TelemetryStorageConfig& storage)
      : FakeUserService(user),
        clock(clock),
        service(delivery, std::make_shared<const system_info::SystemInfo>()) {
    EXPECT_TRUE(service.initialize({.url = url, .table_name = "t", .storage = storage, .timeout_secs = 1h}));
    delivery.await_workers(clock.after(1s));  // the table is open then
  }

  void handle_shutdown(const std::stop_token& stop) override {
    clock.advance(500ms);
    EXPECT_TRUE(service.application_exit_synchronously("shutdown", stop));
  }

  support::ManualClock& clock;
  telemetry::TelemetryService service;
};

// An event that only memory holds would be lost after that, and gets them for itself.
TEST(SdkImpl, GivesTheLastDeliveries700MillisecondsFromTheStartOfItsEnd) {
  const support::TemporaryDirectory directory;
  const struct {
    telemetry::TelemetryStorageConfig storage;
    std::chrono::milliseconds left;
  } cases[] = {{{directory.path()}, 200ms}, {{}, 700ms}};
  for (const auto& example : cases) {
    loopback::Server server;
    server.on("POST /events", loopback::Reply{.hold = loopback::Gate()});
    support::ManualClock clock;
    FakeUser user;
    std::optional<SdkImpl> sdk;
    sdk.emplace(
        types::structs::SdkInitConfig(), services::ServiceTable(),
        [&](tasks::Runtime&, telemetry::Delivery& delivery, const messaging::Sender&) {
          return std::make_unique<Reporter>(user, delivery, clock, server.url("/events"), example.storage);
        },
        clock);
    std::jthread time([&] {
      server.wait_for("POST /events");
      EXPECT_TRUE(clock.await_sleeper(example.left));
      clock.advance(example.left);
    });
    sdk.reset();
  }
}

TEST(SdkImpl, StartsAndStopsUnderLoad) {
  for (int round = 0; round < 20; ++round) {
    Actor actor;
    std::atomic<bool> end = false;
    std::vector<std::jthread> engine;
    for (int i = 0; i < 4; ++i) {
      engine.emplace_back([&] {
        while (!end) {
          actor.sdk->send_telemetry_event(10, "{}");
          actor.sdk->cached_activate_user();
          actor.sdk->get_access_token();
          actor.sdk->request_model_check();
        }
      });
    }
    ASSERT_TRUE(actor.user.calls.AwaitValue("fetch_selected_models"));
    actor.sdk->request_stop();
    end = true;
  }
}

}  // namespace
}  // namespace talvo_sdk::sdk
