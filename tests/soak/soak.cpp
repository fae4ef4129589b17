// A softphone's long day: two calls are converted and a third is transcribed, all in real time, while the user
// logs out and in again every minute.
//
//   ./dev build && build/bin/talvo_soak 600      # ten minutes
//
// Each minute it prints one line, with a value for either converted call where there are two:
//
//   gaps      interruptions of the sound, and frames that came back empty
//   delay     from the microphone to the line; it must not grow
//   late      the most that the host itself was behind, because the machine was busy
//   turns     of the third call: typed, came back right, came back wrong; the last few are held for context
//   memory, threads and descriptors of the process; they must not grow either, but a few descriptors come
//             and go with the connections that are kept for the next request
//
// It ends with status 1 after a gap, a turn that is lost or wrong, or a failed login. Gaps on a machine that
// is short of time or memory say little: look at "late", and run it again.
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <thread>

#include <pthread.h>
#include <unistd.h>

#include "keypad_call.h"
#include "loopback/demo_account.h"
#include "models/test_models.h"
#include "services.h"
#include "support/temporary_directory.h"
#include "talvo/sdk.h"
#include "tone.h"

namespace talvo::soak {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// One direction of a call, on a thread of its own.
class Call {
 public:
  Call(ITalvoSdk& sdk, std::uint32_t rate, std::uint16_t channels)
      : rate_(rate), tone_(rate, channels), ear_(rate, channels) {
    ProcessorAttributes attributes;
    attributes.audio_attributes = {
        .sampling_rate = rate, .channels = channels, .model_name = "nc", .cloud_inferencing = false};
    processor_ = sdk.CreateAudioProcessor(attributes);
    if (!processor_) throw std::runtime_error("no processor");
    thread_ = std::jthread([this](const std::stop_token& stop) { Talk(stop); });
  }

  const Ear& Heard() const { return ear_; }
  long TakeLateMs() { return late_ms_.exchange(0); }

 private:
  void Talk(const std::stop_token& stop) {
    // As softphones do with their audio threads, where the system lets them.
    const sched_param real_time{.sched_priority = 10};
    pthread_setschedparam(pthread_self(), SCHED_FIFO, &real_time);

    const std::size_t usual = rate_ / 100;
    const std::size_t frame_counts[] = {usual, usual, usual, usual, 97, 1021, usual, 353};
    const Clock::time_point begin = Clock::now();
    std::uint64_t position = 0;
    for (std::size_t i = 0; !stop.stop_requested(); ++i) {
      const AudioFrame frame = tone_.Next(frame_counts[i % std::size(frame_counts)]);
      position += frame.frame_count;
      const Clock::time_point due = begin + std::chrono::microseconds(position * 1'000'000 / rate_);
      std::this_thread::sleep_until(due);
      const long late = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - due).count();
      late_ms_ = std::max(late_ms_.load(), late);
      ear_.Hear(processor_->ProcessFrame(frame), frame.frame_count);
    }
  }

  const std::uint32_t rate_;
  Tone tone_;
  Ear ear_;
  std::atomic<long> late_ms_ = 0;
  std::unique_ptr<IAudioProcessor> processor_;
  std::jthread thread_;
};

long CountEntries(const char* directory) {
  return std::distance(std::filesystem::directory_iterator(directory), {});
}

double ResidentMegabytes() {
  long whole = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> whole >> resident;
  return static_cast<double>(resident * sysconf(_SC_PAGESIZE)) / 1e6;
}

void Print(int minute, Call& a, Call& b, const KeypadCall& keys) {
  fmt::print(
      "{:3}  gaps {} {}  delay {:.1f} {:.1f} ms  late {} {} ms  turns {} {} {}  memory {:.1f} MB  "
      "threads {}  descriptors {}\n",
      minute, a.Heard().Gaps(), b.Heard().Gaps(), a.Heard().DelayMs(), b.Heard().DelayMs(), a.TakeLateMs(),
      b.TakeLateMs(), keys.Typed(), keys.Right(), keys.Wrong(), ResidentMegabytes(),
      CountEntries("/proc/self/task"), CountEntries("/proc/self/fd"));
  std::fflush(stdout);
}

void Expect(const SdkResult& result) {
  if (!result.success) throw std::runtime_error(result.message);
}

int Run(std::chrono::seconds duration) {
  const Services services([](loopback::Server& server) {
    loopback::DemoAccount account;
    account.settings["hbFrequencyInSeconds"] = 10;
    account.serve(server);
  });
  const support::TemporaryDirectory directory;
  InitParams params;
  params.storage_dir = directory.path();
  params.models_dir = test::TestModel("softphone");
  const std::shared_ptr<ITalvoSdk> sdk = CreateTalvoSdk(params);
  Expect(sdk->ActivateApiKey("key"));
  Call stereo(*sdk, 48000, 2), mono(*sdk, 44100, 1);
  KeypadCall keys(*sdk);

  const Clock::time_point begin = Clock::now();
  for (int minute = 1; Clock::now() < begin + duration; ++minute) {
    std::this_thread::sleep_until(std::min(begin + minute * 1min, begin + duration));
    Expect(sdk->DeactivateUser());
    Expect(sdk->ActivateApiKey("key"));
    Print(minute, stereo, mono, keys);
  }
  const int gaps = stereo.Heard().Gaps() + mono.Heard().Gaps();
  keys.HangUp();
  fmt::print("end  turns {} {} {}\n", keys.Typed(), keys.Right(), keys.Wrong());
  return gaps == 0 && keys.Right() == keys.Typed() && keys.Wrong() == 0 ? 0 : 1;
}

}  // namespace
}  // namespace talvo::soak

int main(int argc, char** argv) {
  try {
    return talvo::soak::Run(std::chrono::seconds(argc > 1 ? std::stoi(argv[1]) : 600));
  } catch (const std::exception& error) {
    fmt::print(stderr, "talvo_soak: {}\n", error.what());
    return 1;
  }
}
