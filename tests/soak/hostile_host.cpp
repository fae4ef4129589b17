// A host that does everything wrong for minutes, while the services have a bad day:
//
//   ./dev build asan && build/asan/bin/talvo_hostile_host 120 1      # two minutes, with the seed 1
//   TSAN_OPTIONS=suppressions=tests/thread_sanitizer.supp build/tsan/bin/talvo_hostile_host 120 1
//
// It prints how often each operation was called and how long it took at most, and in brackets how often each
// kind of callback came. When an operation takes too long, the program says which, and aborts; under gdb that
// shows what all threads wait for. The sanitizers find the rest.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "bad_services.h"
#include "models/test_models.h"
#include "sdk/wild_host.h"
#include "services.h"
#include "support/temporary_directory.h"

namespace talvo::soak {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr int kThreads = 20;  // many, since most will wait for a reply

// How long an operation may take. Logins and the like wait for several replies of the services, each for half
// a minute at most, and what runs on the SDK thread waits for a login by API key there. The others wait for no
// service, and so must take less than a request's time-out. But an end waits for the model loads and directory
// scans that have begun, of all threads in turn, and the machine may be busy and a sanitizer at work.
Clock::duration Patience(std::string_view operation) {
  constexpr std::string_view kWaitForServices[] = {
      "ActivateApiKey",     "ActivateUser",           "AutoActivateUser", "CreateAudioProcessor",
      "CachedActivateUser", "DeactivateUser",         "SubmitFeedback",   "GetModelVersions",
      "IsRemoteInference",  "StartSpeakerEnrollment", "take a call"};
  return std::ranges::count(kWaitForServices, operation) > 0 ? 2min : 20s;
}

// Knows every call under way, and the longest of each operation.
class Watch {
 public:
  void Call(const char* name, const std::function<void()>& operation) {
    const auto call = Begin(name);
    operation();
    End(call);
  }

  void Print() {
    const std::lock_guard lock(mutex_);
    for (const auto& [name, total] : totals_)
      fmt::print("{:32} {:8} calls {:9.3f} s at most\n", name, total.calls,
                 std::chrono::duration<double>(total.longest).count());
  }

 private:
  struct UnderWay {
    const char* name;
    Clock::time_point begin;
  };
  struct Total {
    int calls = 0;
    Clock::duration longest{};
  };

  std::list<UnderWay>::iterator Begin(const char* name) {
    const std::lock_guard lock(mutex_);
    return calls_.insert(calls_.end(), {name, Clock::now()});
  }

  void End(std::list<UnderWay>::iterator call) {
    const std::lock_guard lock(mutex_);
    Total& total = totals_[call->name];
    ++total.calls;
    total.longest = std::max(total.longest, Clock::now() - call->begin);
    calls_.erase(call);
  }

  void Guard(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    while (!tick_.wait_for(lock, stop, 1s, [&] { return stop.stop_requested(); })) {
      for (const UnderWay& call : calls_) {
        if (Clock::now() - call.begin < Patience(call.name)) continue;
        fmt::print(stderr, "{} hangs\n", call.name);
        std::abort();
      }
    }
  }

  std::mutex mutex_;
  std::condition_variable_any tick_;
  std::list<UnderWay> calls_;
  std::map<std::string, Total> totals_;
  std::jthread guard_{[this](const std::stop_token& stop) { Guard(stop); }};
};

int Run(std::chrono::seconds duration, unsigned seed) {
  const Services services([&](loopback::Server& server) {
    server.on("*",
              [bad = std::make_shared<BadServices>(seed)](const auto& request) { return (*bad)(request); });
  });
  const support::TemporaryDirectory directory;
  AppInitParams params;
  params.env = EnvironmentType::dev;
  params.storage_dir = directory.path();
  params.models_dir = test::TestModel("softphone");

  Watch watch;
  support::Event ended;
  Chance::seed = seed * 1'000'000;
  const Clock::time_point end = Clock::now() + duration;
  std::make_shared<WildHost>(params, ended, [&](const char* name, const auto& operation) {
    watch.Call(name, operation);
  })->Run(kThreads, [&] { return Clock::now() < end; });
  const bool all_gone = ended.wait();
  watch.Print();
  if (!all_gone) fmt::print("Something still holds the host's callbacks\n");
  return all_gone ? 0 : 1;
}

}  // namespace
}  // namespace talvo::soak

int main(int argc, char** argv) {
  try {
    return talvo::soak::Run(std::chrono::seconds(argc > 1 ? std::stoi(argv[1]) : 60),
                            argc > 2 ? static_cast<unsigned>(std::stoul(argv[2])) : 1);
  } catch (const std::exception& error) {
    fmt::print(stderr, "talvo_hostile_host: {}\n", error.what());
    return 1;
  }
}
