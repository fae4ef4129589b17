// The session against a demo account: what the host is told, and what is left when a login is cut off.
#include "user/service/user_service.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <random>
#include <thread>

#include "loopback/token.h"
#include "support/temporary_directory.h"
#include "user/service/test_fixture.h"

namespace talvo_sdk::user {
namespace {

namespace fs = std::filesystem;
using loopback::DemoAccount;
using loopback::Gate;
using loopback::Reply;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

const std::string kAuthenticate = "POST /api/v1/app/endpoint/authenticate";
const std::string kDetails = "GET /api/v2/app/endpoint/ep-1";
const std::string kFeedback = "POST /api/v1/app/groups/G1/endpoint/ep-1/feedback";

// ---- Outcomes

struct Operation {
  std::string event;
  std::string request;  // one that it can't do without
  std::function<Result(UserService&, const std::stop_token&)> call;
  std::function<void(Host&)> before = [](Host&) {};
};

void verify_installer(Host& host) {
  EXPECT_TRUE(host.service.installer_id_verify("i", kNeverStops));
  EXPECT_TRUE(host.service.send_email_passcode("a@b.c", kNeverStops));
}

// The tokens are there, the user's data is not.
void log_in_halfway(Host& host) {
  host.server.on(kDetails, Reply{.status = 500});
  EXPECT_FALSE(host.log_in());
  host.account.serve(host.server);
}

void log_in(Host& host) {
  EXPECT_TRUE(host.log_in());
}

std::vector<Operation> operations(const fs::path& logs) {
  return {
      {"InstallerIdVerify", "GET /api/v1/app/installer/i/verify",
       [](auto& user, const auto& stop) { return user.installer_id_verify("i", stop); }},
      {"EmailPasscode", kAuthenticate + "/email/send-passcode",
       [](auto& user, const auto& stop) { return user.send_email_passcode("a@b.c", stop); }},
      {"Activate", kDetails, [](auto& user, const auto& stop) { return user.cached_activate_user(stop); },
       log_in_halfway},
      {"Activate", kAuthenticate + "/auto-activation",
       [](auto& user, const auto& stop) { return user.auto_activate_user(false, stop); }, verify_installer},
      {"Activate", kAuthenticate,
       [](auto& user, const auto& stop) { return user.activate_user("G1", "u", false, stop); }},
      {"Activate", kAuthenticate + "/email/verify-passcode",
       [](auto& user, const auto& stop) { return user.verify_email_passcode("1", false, stop); },
       verify_installer},
      {"Activate", "POST /oauth2/token",
       [](auto& user, const auto& stop) {
         return user.oauth2_authenticate({types::enums::AuthenticationMechanism::Google, "c"}, stop);
       }},
      {"Onboarding", "POST /api/v1/app/self-serve/leads",
       [](auto& user, const auto& stop) { return user.submit_onboarding_form({}, stop); }, log_in},
      {"Feedback", kFeedback,
       [=](auto& user, const auto& stop) { return user.submit_feedback(true, "d", logs, stop); }, log_in},
  };
}

enum class Ending { Success, Refusal, Stop };

TEST(UserService, TellsEachOutcomeOnce) {
  const support::TemporaryDirectory logs;
  std::ofstream(logs.path() / "a.log") << "line";
  for (const Operation& operation : operations(logs.path())) {
    for (const Ending ending : {Ending::Success, Ending::Refusal, Ending::Stop}) {
      SCOPED_TRACE(fmt::format("{}, ending {}", operation.request, static_cast<int>(ending)));
      Host host;
      operation.before(host);
      host.events();
      std::stop_source stop;
      if (ending == Ending::Refusal) host.server.on(operation.request, Reply{.status = 500});
      if (ending == Ending::Stop) {
        host.server.on(operation.request, [&](const auto&) {
          stop.request_stop();
          return Reply{.hold = Gate()};
        });
      }
      const bool success = operation.call(host.service, stop.get_token()).has_value();
      EXPECT_EQ(success, ending == Ending::Success);
      EXPECT_THAT(host.events(), ElementsAre(fmt::format("{} {}", operation.event, success)));
    }
  }
}

// ---- Logins and logouts

TEST(UserService, LogsOutAtEachRequestOfALogin) {
  Host undisturbed;
  ASSERT_TRUE(undisturbed.log_in());
  for (const std::string& request : undisturbed.server.lines()) {
    if (request.starts_with("POST /api/v1/events/")) continue;  // no login waits for these
    for (const bool hangs : {true, false}) {
      SCOPED_TRACE(request + (hangs ? " hangs" : " is answered"));
      Host host;
      if (hangs) host.server.on(request, Reply{.hold = Gate()});
      auto login = std::async([&] { return host.log_in(); });
      host.server.wait_for(request);
      const bool logged_out = host.log_out().has_value();
      if (login.get()) {
        EXPECT_FALSE(hangs);
        EXPECT_TRUE(logged_out);
        EXPECT_THAT(host.events(), ElementsAre("Activate true", "Deactivate true"));
      } else {
        EXPECT_THAT(host.events(), ElementsAre("Activate false"));
      }
      EXPECT_EQ(host.service.get_portal_version(), PortalVersion::None);
      EXPECT_EQ(host.service.cached_activate_user(kNeverStops).error(),
                UserError(UserError::NoCachedCredentials));

      host.account = DemoAccount("ep-2", "G2");
      host.account.details["userId"] = "second";
      host.account.serve(host.server);
      const auto next = host.service.activate_api_key("k", kNeverStops);
      ASSERT_TRUE(next) << next.error().text();
      EXPECT_EQ(next->user.id, "second");
      EXPECT_EQ(next->group.id, "G2");
    }
  }
}

TEST(UserService, LetsALoginEndBeforeAMovedUserIsLoggedOut) {
  for (int i = 0; i < 20; ++i) {
    Host host;
    host.server.on(
        "POST /api/v2/app/groups/G1/endpoint/ep-1/preferences",
        Reply{.status = 400, .body = R"({"statusCode":400,"errorCode":"GROUP_MIGRATED","message":""})"});
    auto login = std::async([&] { return host.log_in(); });
    std::optional<messaging::Messages> message;
    do {
      message = host.queue->next({});
    } while (!std::holds_alternative<messaging::Messages::ShouldDeactivate>(message->content));
    EXPECT_TRUE(host.log_out());
    EXPECT_TRUE(login.get());
    EXPECT_THAT(host.events(), ElementsAre("Activate true", "Deactivate true"));
  }
}

TEST(UserService, RunsOneLoginAtATime) {
  Host host;
  Gate gate;
  host.server.on(kDetails, Reply{.status = 500, .hold = gate});
  auto first = std::async([&] { return host.log_in(); });
  host.server.wait_for(kDetails);
  auto second = std::async([&] { return host.service.activate_api_key("k", kNeverStops); });
  std::stop_source stop;
  auto stopped = std::async([&] { return host.service.cached_activate_user(stop.get_token()); });
  stop.request_stop();
  EXPECT_FALSE(stopped.get());
  EXPECT_THAT(host.events(), ElementsAre("Activate false"));
  EXPECT_EQ(host.server.lines().size(), 2);

  host.server.on(kDetails, [details = host.account.details](const auto&) {
    return Reply{.body = nlohmann::json{{"success", true}, {"statusCode", 200}, {"data", details}}.dump()};
  });
  gate.open();
  EXPECT_FALSE(first.get());
  EXPECT_TRUE(second.get());
  EXPECT_EQ(host.service.get_portal_version(), PortalVersion::Current);

  EXPECT_EQ(host.log_in().error(), UserError(UserError::SessionExists));
  EXPECT_EQ(host.server.requests(kAuthenticate).size(), 1);
  EXPECT_THAT(host.events(), ElementsAre("Activate false", "Activate false"));
}

// What a change of network does to the server's open connections: nothing arrives any more, and nobody is told.
void silence_connections(int port) {
  sock_filter drop_all{BPF_RET | BPF_K, 0, 0, 0};
  const sock_fprog filter{1, &drop_all};
  int silenced = 0;
  for (const auto& entry : fs::directory_iterator("/proc/self/fd")) {
    const int descriptor = std::stoi(entry.path().filename());
    sockaddr_in address{};
    socklen_t size = sizeof(address);
    if (getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size) != 0) continue;
    if (address.sin_family != AF_INET || ntohs(address.sin_port) != port) continue;
    if (getpeername(descriptor, reinterpret_cast<sockaddr*>(&address), &size) != 0) continue;  // it listens
    silenced += setsockopt(descriptor, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof(filter)) == 0;
  }
  EXPECT_GT(silenced, 0);
}

TEST(UserService, LogsInAndOutAfterASilentChangeOfNetwork) {
  Host host;
  ASSERT_TRUE(host.log_in() && host.log_out());
  silence_connections(host.server.port());
  ASSERT_TRUE(host.log_in());
  silence_connections(host.server.port());
  EXPECT_TRUE(host.log_out());
  EXPECT_EQ(host.server.requests("POST /oauth2/uak/logout").size(), 2);
}

TEST(UserService, TellsOfALogoutThatWasStopped) {
  Host host;
  ASSERT_TRUE(host.log_in());
  host.events();
  Gate gate;
  host.server.on("POST /oauth2/uak/logout", Reply{.body = "{}", .hold = gate});
  auto first = std::async([&] { return host.log_out(); });
  host.server.wait_for("POST /oauth2/uak/logout");
  std::stop_source stop;
  stop.request_stop();
  EXPECT_FALSE(host.service.deactivate_user(UserError::SessionExpired, stop.get_token()));
  EXPECT_THAT(host.events(), ElementsAre("Deactivate false"));
  gate.open();
  EXPECT_TRUE(first.get());
  EXPECT_FALSE(host.log_out());
  EXPECT_THAT(host.events(), ElementsAre("Deactivate true")) << "the last one found no user";
}

TEST(UserService, KeepsOneUserWhateverTheHostDoes) {
  constexpr int kLogins = 20;
  Host host;
  {
    std::vector<std::jthread> logouts;
    for (int i = 0; i < 2; ++i) {
      logouts.emplace_back([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
          if (host.service.get_portal_version() != PortalVersion::None) (void)host.log_out();
        }
      });
    }
    std::vector<std::jthread> logins;
    for (int i = 0; i < 3; ++i) {
      logins.emplace_back([&] {
        for (int login = 0; login < kLogins; ++login) (void)host.log_in();
      });
    }
    logins.clear();
  }
  (void)host.log_out();

  int logins = 0;
  bool logged_in = false;
  for (const std::string& event : host.events()) {
    logins += event.starts_with("Activate");
    if (event == "Activate false") continue;
    EXPECT_EQ(event, logged_in ? "Deactivate true" : "Activate true");
    logged_in = !logged_in;
  }
  EXPECT_EQ(logins, 3 * kLogins);
  EXPECT_FALSE(logged_in);
}

// Two users take turns while tokens are renewed, heartbeats come and preferences change. Whatever is sent in
// the name of one must be about this one.
TEST(UserService, NeverMixesUsers) {
  Host host;
  for (const std::string name : {"1", "2"}) {
    DemoAccount account("ep-" + name, "G" + name);
    account.settings["hbFrequencyInSeconds"] = 1;
    account.serve(host.server);
  }
  const auto tokens = [](const std::string& name, const char* access, const char* refresh,
                         const char* expiry) {
    return nlohmann::json{{access, loopback::token_for("ep-" + name, std::chrono::seconds(299))},
                          {refresh, name},
                          {expiry, "2099-01-01T00:00:00Z"}};
  };
  host.server.on(kAuthenticate, [=](const loopback::Request& request) {
    const std::string group = nlohmann::json::parse(request.body)["groupId"];
    const auto data = tokens(group.substr(1), "accessToken", "refreshToken", "refreshTokenExpiresAt");
    return Reply{.body = nlohmann::json{{"success", true}, {"message", ""}, {"data", data}}.dump()};
  });
  host.server.on("POST /oauth2/uak/refresh", [=](const loopback::Request& request) {
    const std::string name = nlohmann::json::parse(request.body)["refresh_token"];
    return Reply{.body = tokens(name, "access_token", "refresh_token", "refresh_token_expires_at").dump()};
  });

  {
    std::jthread others([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        host.clock.advance(std::chrono::seconds(1));
        (void)host.service.update_endpoint_preferences({"k", true, "r", "User"}, stop);
      }
    });
    for (int login = 0; login < 40; ++login) {
      const std::string group = login % 2 == 0 ? "G1" : "G2";
      ASSERT_TRUE(host.service.activate_user(group, "u", false, kNeverStops));
      host.server.wait_for("GET /api/v1/app/groups/" + group + "/*/heartbeat", login / 2 + 1);
      ASSERT_TRUE(host.log_out());
    }
  }
  for (const loopback::Request& request : host.server.requests()) {
    const std::string token = request.header("Authorization").value_or("");
    if (token.empty()) continue;
    const std::string subject = *auth_token::JwtToken::parse(token.substr(sizeof("Bearer")))->claims.sub;
    const std::string others = subject == "ep-1" ? "2" : "1";
    EXPECT_THAT(request.target,
                testing::Not(testing::AnyOf(HasSubstr("ep-" + others), HasSubstr("G" + others))));
  }
}

TEST(UserService, DoesNothingForAUserWhoseLoginFailed) {
  Host host;
  host.account.access_token = loopback::token_for("ep-1", std::chrono::minutes(1));  // renewed on the way
  host.account.serve(host.server);
  log_in_halfway(host);
  EXPECT_THAT(host.take_messages(), ElementsAre(StartsWith("PortalAuthUpdate { auth: Some("),
                                                "PortalAuthUpdate { auth: None }", StartsWith("Activate")));

  const std::size_t sent = host.server.requests().size();
  const UserError refusal(UserError::UnknownError, "Not authenticated");
  UserService& service = host.service;
  EXPECT_EQ(service.get_access_token(kNeverStops).error(), refusal);
  EXPECT_EQ(service.get_entitled_models({"m"}, kNeverStops).error(), refusal);
  EXPECT_EQ(service.update_endpoint_preferences({}, kNeverStops).error(), refusal);
  EXPECT_EQ(service.submit_onboarding_form({}, kNeverStops).error(), refusal);
  EXPECT_EQ(service.submit_feedback(true, "d", "/logs", kNeverStops).error(), refusal);
  EXPECT_THAT(host.events(), ElementsAre("Onboarding false", "Feedback false"));
  EXPECT_EQ(host.server.requests().size(), sent);

  ASSERT_TRUE(host.log_in());
  EXPECT_THAT(*service.get_access_token(kNeverStops), StartsWith("ey"));
  EXPECT_EQ(service.get_entitled_models({"m"}, kNeverStops)->size(), 1);
  EXPECT_TRUE(service.update_endpoint_preferences({"k", true, "r", "User"}, kNeverStops));
  EXPECT_THAT(host.server.requests("POST */preferences").back().body, HasSubstr(R"("preferenceKey":"k")"));
}

// ---- Feedback

std::string noise(std::size_t size) {
  std::mt19937 random;
  std::string noise(size, '\0');
  std::ranges::generate(noise, [&] { return static_cast<char>(random()); });
  return noise;
}

std::vector<fs::path> files_in(const fs::path& directory) {
  return {fs::recursive_directory_iterator(directory), fs::recursive_directory_iterator()};
}

TEST(UserService, SendsFeedbackWithTheLogs) {
  Host host;
  ASSERT_TRUE(host.log_in());
  const support::TemporaryDirectory logs;
  const support::TemporaryDirectory temporary;
  host.server.wait_for("POST /api/v1/events/counter");
  host.settle();  // no worker may read the environment while it changes
  setenv("TMPDIR", temporary.path().c_str(), 1);
  host.events();
  const auto submit = [&] {
    return host.service.submit_feedback(false, "über \"laut\"", logs.path(), kNeverStops);
  };

  EXPECT_TRUE(submit()) << "there are no logs yet";
  EXPECT_THAT(host.server.requests(kFeedback).back().body, HasSubstr("SystemSummary.json"));

  std::ofstream(logs.path() / "TalvoSdk.2025-06-15.log") << "line";
  fs::perms permissions{};
  host.server.on(kFeedback, [&](const auto&) {
    permissions = fs::status(files_in(temporary.path()).front()).permissions();
    return Reply{.body = R"({"success":true})"};
  });
  EXPECT_TRUE(submit());
  EXPECT_EQ(permissions, fs::perms::owner_all);
  const std::string body = host.server.requests(kFeedback).back().body;
  EXPECT_THAT(body, HasSubstr("name=\"sentiment\"\r\n\r\nfalse\r\n"));
  EXPECT_THAT(body, HasSubstr("name=\"description\"\r\n\r\nüber \"laut\"\r\n"));
  EXPECT_THAT(body, HasSubstr("name=\"file\"; filename=\"feedback_user"));
  EXPECT_THAT(body, HasSubstr("SystemSummary.json"));
  EXPECT_THAT(body, HasSubstr("TalvoSdk.2025-06-15.log"));

  // Twelve files would be too many, and so would six.
  for (char name = 'a'; name < 'm'; ++name) {
    std::ofstream(logs.path() / (std::string(1, name) + ".log")) << noise(1'100'000);
  }
  host.server.on(kFeedback, Reply{.body = R"({"success":false})"});
  EXPECT_FALSE(submit());
  const std::size_t size = host.server.requests(kFeedback).back().body.size();
  EXPECT_GT(size, 2'200'000);
  EXPECT_LT(size, 2'300'000);

  EXPECT_THAT(host.events(), ElementsAre("Feedback true", "Feedback true", "Feedback false"));
  EXPECT_THAT(files_in(temporary.path()), IsEmpty());
  EXPECT_EQ(files_in(logs.path()).size(), 13);

  setenv("TMPDIR", "/nowhere", 1);
  EXPECT_EQ(submit().error(), UserError(UserError::Io, "No temporary directory"));
  unsetenv("TMPDIR");
}

}  // namespace
}  // namespace talvo_sdk::user
