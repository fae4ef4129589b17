// An agent's whole day, with outages, a cut download and a kill, as the services and the host see it. The host
// is softphone.cpp, in a process of its own.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <nlohmann/json.hpp>

#include "loopback/demo_account.h"
#include "loopback/token.h"
#include "models/test_models.h"
#include "retry_tables.h"
#include "support/child_process.h"
#include "support/files.h"
#include "support/received.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using loopback::Reply;
using loopback::Request;
using nlohmann::json;

const std::string kApiKey = "key-of-the-day";
const std::string kCardNumber = "4111111111111111";
const std::string kChosenModel = "OB-NC3.0.ONNX.hdf5";
constexpr std::size_t kCutAfter = 1000;  // bytes
const Reply kDown{.status = 503};

// Keeps the events that it has answered with success. It is down at first.
class EventService {
 public:
  explicit EventService(const std::string& token) {
    server_.on("POST /api/v1/events/*", [this, token](const Request& request) {
      if (!is_up_) return kDown;
      if (!request.target.ends_with("/pre-login") && request.header("Authorization") != "Bearer " + token)
        return Reply{.status = 401};
      taken_.Add(request);
      return Reply{};
    });
  }

  const loopback::Server& Server() const { return server_; }
  void ComeUp() { is_up_ = true; }
  void GoDown() { is_up_ = false; }

  // One member of each event that has it, in the order of their arrival.
  std::vector<json> Taken(const std::string& kind, const std::string& pointer) {
    const json::json_pointer member(pointer);
    std::vector<json> values;
    for (const Request& request : taken_.All()) {
      const json event = json::parse(request.body);
      if (request.target == "/api/v1/events/" + kind && event.contains(member))
        values.push_back(event[member]);
    }
    return values;
  }

 private:
  std::atomic<bool> is_up_ = false;
  support::Received<Request> taken_;
  loopback::Server server_;  // last, since its threads use the others
};

// The steps of the day, in their order.
class Day {
 public:
  Day() {
    account_.access_token = account_.renewed_access_token = token_;
    account_.refresh_token = "refresh-token-of-the-day";
    account_.settings["ncConfiguration"]["outboundModelVersion"] = "3.0";
    account_.releases["3.0"] = {kChosenModel, model_};
    services_.on("*", kDown);

    json addresses = json::parse(support::content_of(services_.services_file()));
    addresses["events"] = events_.Server().url();
    support::write_file(directory_.path() / "services.json", addresses.dump());
    setenv("TALVO_SERVICES", (directory_.path() / "services.json").c_str(), 1);
    setenv("TALVO_LOG", "trace", 1);
  }
  ~Day() { unsetenv("TALVO_LOG"); }

  void StartDuringAnOutageAndLogIn() {
    StartHost();
    events_.Server().wait_for("POST */pre-login");
    EXPECT_THAT(host_->ask("login " + kApiKey), StartsWith("failed"));

    account_.serve(services_);
    services_.on("GET /models/*", Reply{.body = model_, .cut_after = kCutAfter}, Reply{.body = model_});
    events_.ComeUp();
    ASSERT_EQ(host_->ask("login " + kApiKey), "done");
  }

  void DownloadTheChosenModel() {
    EXPECT_EQ(host_->ask("models"), "3.0 not ready; 3.0 ready; ");
    EXPECT_EQ(services_.wait_for("GET /models/*", 2).header("Range"),
              "bytes=" + std::to_string(kCutAfter) + "-");
    EXPECT_TRUE(support::content_of(storage_ / ".dynamic_models" / kChosenModel) == model_);
  }

  void TakeACall() {
    EXPECT_EQ(host_->ask("call " + kCardNumber + "#"), "converted; " + kCardNumber + "# is [CARD]#; ");
  }

  void LogOutDuringAnOutageAndBeKilled() {
    AwaitEmptyTables();
    events_.GoDown();
    ASSERT_EQ(host_->ask("logout"), "done");
    EXPECT_EQ(host_->kill(), SIGKILL);
    EXPECT_THAT(Waiting(), IsSupersetOf({Key("endpoint_state_events"), Key("sdk_metrics_events")}));
  }

  // Gives the time that the SDK's end took.
  std::chrono::milliseconds StartAgainAndEnd() {
    events_.ComeUp();
    StartHost();
    EXPECT_EQ(host_->ask("login " + kApiKey), "done");
    AwaitEmptyTables();
    const std::string took = host_->ask("end");
    EXPECT_EQ(host_->wait(), 0) << HostsErrors();
    EXPECT_THAT(services_.lines("GET /models/*"), SizeIs(2));
    return std::chrono::milliseconds(std::stoi(took));
  }

  EventService& Events() { return events_; }

  std::map<std::string, std::size_t> Waiting() const { return WaitingEvents(storage_); }

  std::string HostsErrors() const { return support::content_of(directory_.path() / "errors"); }

  std::string Logs() const {
    std::string text = HostsErrors();
    for (const auto& file : std::filesystem::recursive_directory_iterator(storage_ / "logs"))
      text += support::content_of(file.path());
    return text;
  }

  // Every web token of the loopback services, the id token too, has the same first and last part.
  std::vector<std::string> Secrets() const {
    const std::size_t first_dot = token_.find('.'), last_dot = token_.rfind('.');
    return {token_.substr(0, first_dot),
            token_.substr(first_dot + 1, last_dot - first_dot - 1),
            token_.substr(last_dot + 1),
            account_.refresh_token,
            kApiKey,
            "SECRET",  // the query of a signed link
            kCardNumber};
  }

 private:
  void StartHost() {
    host_.emplace(std::vector<std::string>{TALVO_SOFTPHONE, storage_, test::TestModel("softphone")},
                  directory_.path() / "errors");
    if (host_->read_line() != "started") throw std::runtime_error("The host did not start: " + HostsErrors());
  }

  // An event that has failed is tried again after ten seconds. Its row goes when the host has read the reply;
  // before that a kill would have it sent twice.
  void AwaitEmptyTables() const {
    const auto give_up = std::chrono::steady_clock::now() + 40s;
    while (!Waiting().empty() && std::chrono::steady_clock::now() < give_up)
      std::this_thread::sleep_for(50ms);
    ASSERT_THAT(Waiting(), IsEmpty());
  }

  const std::string token_ = loopback::token_for("ep-1");
  const std::string model_ = support::content_of(test::TestModel("softphone/OB-NC1.0.ONNX.hdf5"));
  const support::TemporaryDirectory directory_;
  const std::filesystem::path storage_ = directory_.path() / "storage";
  loopback::DemoAccount account_;
  loopback::Server services_;  // all but the event service
  EventService events_{token_};
  std::optional<support::ChildProcess> host_;
};

// For each model that ran on a stream, the stream's feature and the seconds.
std::vector<std::pair<std::string, int>> Billed(EventService& events) {
  std::vector<std::pair<std::string, int>> billed;
  for (const json& metrics : events.Taken("sdk/counter", "/metrics")) {
    for (const json& metric : metrics) billed.emplace_back(metric.at("featureKey"), metric.at("duration"));
  }
  return billed;
}

std::string LinesWith(const std::string& part, const std::string& text) {
  std::string found;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    if (line.find(part) != std::string::npos) found += line + '\n';
  }
  return found;
}

TEST(WorkingDay, LosesNothingCountsNothingTwiceAndLogsNoSecret) {
  // The last events have 700 ms to leave. When a crowded machine has not given them that, the day is repeated.
  std::optional<Day> day;
  for (int attempt = 0; attempt < 3 && !HasFailure(); ++attempt) {
    day.emplace();
    ASSERT_NO_FATAL_FAILURE(day->StartDuringAnOutageAndLogIn());
    day->DownloadTheChosenModel();
    day->TakeACall();
    ASSERT_NO_FATAL_FAILURE(day->LogOutDuringAnOutageAndBeKilled());
    if (day->StartAgainAndEnd() < 700ms || day->Waiting().empty()) break;
  }

  EXPECT_THAT(day->Events().Taken("pre-login", "/eventType"),
              ElementsAre("application_started", "application_started", "application_exit"));
  EXPECT_THAT(day->Events().Taken("states", "/states/loggedInStatus"), ElementsAre(true, false, true, false));
  EXPECT_THAT(Billed(day->Events()),
              UnorderedElementsAre(Pair("noise_cancellation", 3), Pair("speech_intelligence", 3),
                                   Pair("speech_intelligence", 3)));
  EXPECT_THAT(day->Waiting(), IsEmpty());

  const std::string logs = day->Logs();
  for (const std::string& secret : day->Secrets()) EXPECT_EQ(LinesWith(secret, logs), "");
  // The logs do tell of the steps at which a secret could slip in.
  for (const char* step : {"TRACE", "/oauth2/api-key/login", "/models/OB-NC3.0", "[VadSegmenter] segment:"})
    EXPECT_NE(LinesWith(step, logs), "") << step;
  EXPECT_THAT(day->HostsErrors(),
              Not(HasSubstr("Sanitizer")));  // a killed host has no status that would tell
}

}  // namespace
}  // namespace talvo
