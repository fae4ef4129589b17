// The SDK ends when the host lets go of it, whatever it is doing, and soon.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <thread>

#include "host.h"
#include "models/spoken_words.h"
#include "retry_tables.h"
#include "support/event.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;
using loopback::Gate;
using loopback::Reply;
using std::chrono::steady_clock;
using testing::IsSupersetOf;
using testing::Key;

// A host whose SDK can be brought into the middle of several things, and then ended.
class BusyHost {
 public:
  BusyHost() {
    host_.params.models_dir = test::TestModel("call");
    host_.account.settings["hbFrequencyInSeconds"] = 1;
    host_.account.serve(host_.server);
    sdk_ = host_.CreateSdk();
  }

  void LogIn() { EXPECT_TRUE(sdk_->ActivateApiKey("key").success); }

  // The services take this request, which `begin` causes, and never answer.
  void HangIn(const std::string& request, void (*begin)(ITalvoAppSdk& sdk)) {
    host_.server.on(request, Reply{.hold = Gate()});
    begin(*sdk_);
    host_.server.wait_for(request);
  }

  // The next login downloads a megabyte: at this speed, and no further than `stall_after` bytes.
  void ChooseAModel(int kbps, std::size_t stall_after) {
    const std::string model(1'000'000, 'm');
    host_.account.settings["downloadPreferences"]["networkThrottleSpeedInKbps"] = kbps;
    host_.account.settings["ncConfiguration"]["outboundModelVersion"] = "3.0";
    host_.account.releases["3.0"] = {"OB-NC3.0.ONNX.hdf5", model};
    host_.account.serve(host_.server);
    host_.server.on("GET /models/*", Reply{.body = model, .hold = Gate(), .hold_after = stall_after});
  }

  void AwaitTheFirstBytes() {
    for (int look = 0; look < 3000 && !HasPartialFile(); ++look) std::this_thread::sleep_for(10ms);
    downloads_ = true;
  }

  // Somebody speaks without rest, at ten times the usual pace, and goes on while the SDK ends.
  void Transcribe() {
    processor_ = sdk_->CreateAudioProcessor(Host::Transcriber([this](TextFrame&&) {
      EXPECT_FALSE(ended_);
      heard_.set();
    }));
    ASSERT_TRUE(processor_);
    speaker_ = std::jthread([this](const std::stop_token& stop) {
      std::vector<float> turn = test::Speech("my name is john smith");
      turn.resize(turn.size() + test::Pause().size());
      for (std::size_t done = 0; !stop.stop_requested(); done = (done + 1600) % turn.size()) {
        processor_->ProcessFrame({&turn[done], 1600});
        std::this_thread::sleep_for(10ms);
      }
    });
    EXPECT_TRUE(heard_.wait());
  }

  // From now on the event service takes requests and never answers.
  void QueueEvents() {
    host_.server.on("POST /api/v1/events/*", Reply{.hold = Gate()});
    for (int event = 0; event < 3; ++event)
      sdk_->SendTelemetryEvent(10, R"({"data":{"name":"Busy","properties":{}}})");
    sdk_->SendTelemetryEvent(7, R"({"data":{"callId":"c1","startTime":"2025-01-01T10:00:00Z"}})");
    host_.server.wait_for("POST /api/v1/events/telemetry");
    has_events_ = true;
  }

  // Gives the time that it took. What was under way must have been kept for the next start.
  steady_clock::duration End() {
    const steady_clock::time_point start = steady_clock::now();
    sdk_.reset();
    const steady_clock::duration took = steady_clock::now() - start;
    ended_ = true;
    EXPECT_EQ(HasPartialFile(), downloads_);
    if (has_events_) {
      EXPECT_THAT(WaitingEvents(host_.directory.path()),
                  IsSupersetOf({Key("endpoint_telemetry_events"), Key("endpoint_call_counter_events"),
                                Key("endpoint_state_events"), Key("prelogin_events")}));
    }
    return took;
  }

 private:
  bool HasPartialFile() const {
    std::error_code missing;
    const auto file = host_.directory.path() / ".dynamic_models/OB-NC3.0.ONNX.hdf5.tmp";
    return std::filesystem::file_size(file, missing) > 0 && !missing;
  }

  Host host_;
  bool downloads_ = false;
  bool has_events_ = false;
  std::atomic<bool> ended_ = false;
  support::Event heard_;
  std::shared_ptr<ITalvoAppSdk> sdk_;
  std::unique_ptr<IAudioProcessor> processor_;
  std::jthread speaker_;
};

struct Moment {
  std::string name;
  void (*reach)(BusyHost& host);
};

const Moment kMoments[] = {
    {"ALogin",
     [](BusyHost& host) {
       host.HangIn("POST /api/v1/app/endpoint/authenticate",
                   [](ITalvoAppSdk& sdk) { sdk.ActivateUserAsync("G1", "agent.one", false); });
     }},
    {"AHeartbeat",
     [](BusyHost& host) {
       host.HangIn("GET /api/v1/app/groups/*/heartbeat",
                   [](ITalvoAppSdk& sdk) { EXPECT_TRUE(sdk.ActivateApiKey("key").success); });
     }},
    {"ALogout",
     [](BusyHost& host) {
       host.LogIn();
       host.HangIn("POST /oauth2/uak/logout", [](ITalvoAppSdk& sdk) { sdk.DeactivateUserAsync(); });
     }},
    {"AStalledDownload",
     [](BusyHost& host) {
       host.ChooseAModel(0, 1000);
       host.LogIn();
       host.AwaitTheFirstBytes();
     }},
    {"ASlowDownload",  // it pauses for four seconds after each piece
     [](BusyHost& host) {
       host.ChooseAModel(1, 500'000);
       host.LogIn();
       host.AwaitTheFirstBytes();
     }},
    {"ATranscription",
     [](BusyHost& host) {
       host.LogIn();
       host.Transcribe();
     }},
    {"EventsAtASilentService",
     [](BusyHost& host) {
       host.LogIn();
       host.QueueEvents();
     }},
    {"AllThreeAtOnce",
     [](BusyHost& host) {
       host.ChooseAModel(0, 1000);
       host.LogIn();
       host.AwaitTheFirstBytes();
       host.Transcribe();
       host.QueueEvents();
     }},
};

class EndTest : public testing::TestWithParam<Moment> {};

// A crowded machine only ever adds time, so the best of a few tries tells what the SDK needs.
TEST_P(EndTest, ComesWithinASecond) {
  auto best = steady_clock::duration::max();
  for (int attempt = 0; attempt < 5 && best >= 1s && !HasFailure(); ++attempt) {
    BusyHost host;
    GetParam().reach(host);
    best = std::min(best, host.End());
  }
  RecordProperty("milliseconds", std::to_string(best / 1ms));
  EXPECT_LT(best / 1ms, 1000);
}

INSTANTIATE_TEST_SUITE_P(InTheMiddleOf, EndTest, testing::ValuesIn(kMoments),
                         [](const auto& moment) { return moment.param.name; });

// ---- The process ends first ------------------------------------------------------------------------------

// What a program's global variables hold, and destroy when it ends.
std::shared_ptr<ITalvoAppSdk> global_sdk;
std::unique_ptr<IAudioProcessor> global_processor;

// Programs that run in processes of their own. The services end with the host, before the process does.
class ProcessEndTest : public testing::Test {
 protected:
  ProcessEndTest() {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // These programs leave memory and threads behind on purpose.
    setenv("LSAN_OPTIONS", "detect_leaks=0", 1);
    const char* const options = getenv("TSAN_OPTIONS");
    setenv("TSAN_OPTIONS", ((options ? options : "") + std::string(" report_thread_leaks=0")).c_str(), 1);
  }

  static void CreateAndLogIn(const Host& host) {
    global_sdk = host.CreateSdk();
    if (!global_sdk->ActivateApiKey("key").success) std::exit(1);
    global_processor = global_sdk->CreateAudioProcessor(Host::LocalProcessor());
    if (!global_processor) std::exit(2);
  }
};

TEST_F(ProcessEndTest, WithGlobalPointers) {
  const auto program = [] {
    CreateAndLogIn(Host());
    std::exit(0);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST_F(ProcessEndTest, WithPointersThatNobodyDestroys) {
  const auto program = [] {
    CreateAndLogIn(Host());
    new std::shared_ptr(std::move(global_sdk));
    new std::unique_ptr(std::move(global_processor));
    std::exit(0);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST_F(ProcessEndTest, InsideACallback) {
  const auto program = [] {
    std::optional<Host> host(std::in_place);
    host->params.events.deactivation_notify = [&](const auto&) {
      host.reset();
      std::exit(0);
    };
    CreateAndLogIn(*host);
    global_sdk->DeactivateUserAsync();
    support::Event().wait();
    std::exit(3);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

TEST_F(ProcessEndTest, WhenACallbackHasJustLetGo) {
  const auto program = [] {
    {
      Host host;
      support::Event dropped;
      host.params.events.deactivation_notify = [&](const auto&) {
        global_sdk.reset();
        dropped.set();
      };
      CreateAndLogIn(host);
      global_sdk->DeactivateUserAsync();
      dropped.wait();
    }
    std::exit(0);
  };
  EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace talvo
