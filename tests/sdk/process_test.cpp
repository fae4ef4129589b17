// The SDK as a guest in its host's process: whose signals it leaves alone, and what a fork makes of it.
#include <gtest/gtest.h>
#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "host.h"
#include "support/forked_child.h"

namespace talvo {
namespace {

using namespace std::chrono_literals;

// A line of what the system tells of a thread, such as "SigBlk".
std::string StatusOf(const std::filesystem::path& thread, const std::string& key) {
  std::ifstream status(thread / "status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(key + ":\t")) return line.substr(key.size() + 2);
  return "";
}

// Threads without a name of their own have that of the thread that starts them.
TEST(Threads, HaveNamesAndLeaveTheHostItsSignals) {
  pthread_setname_np(pthread_self(), "services");
  Host host;
  pthread_setname_np(pthread_self(), "softphone");
  host.params.models_dir = test::TestModel("softphone");
  const auto sdk = host.CreateSdk();
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  ProcessorAttributes remote = Host::LocalProcessor();
  remote.audio_attributes.cloud_inferencing = true;
  const auto processors = {sdk->CreateAudioProcessor(Host::LocalProcessor()),
                           sdk->CreateAudioProcessor(Host::Transcriber([](TextFrame&&) {})),
                           sdk->CreateAudioProcessor(remote)};
  for (const auto& processor : processors) ASSERT_TRUE(processor);

  int threads = 0;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/task")) {
    const std::filesystem::path& thread = entry.path();
    if (thread.filename() == std::to_string(getpid())) continue;
    std::string name = StatusOf(thread, "Name");
    for (int look = 0; name == "softphone" && look < 500; ++look) {  // it may have just begun
      std::this_thread::sleep_for(10ms);
      name = StatusOf(thread, "Name");
    }
    if (name.empty() || name == "services") continue;
    ++threads;
    EXPECT_NE(name, "softphone");
    const std::uint64_t blocked = std::stoull(StatusOf(thread, "SigBlk"), nullptr, 16);
    EXPECT_TRUE(blocked >> (SIGTERM - 1) & 1) << name;
    EXPECT_FALSE(blocked >> (SIGSEGV - 1) & 1) << name << ": a crash would leave no report";
  }
  EXPECT_GT(threads, 10);
}

// As in a program that becomes a daemon.
TEST(AForkedChild, IsRefusedByTheSdkAndCanLetGoOfIt) {
  Host host;
  auto sdk = host.CreateSdk();
  ASSERT_TRUE(sdk->ActivateApiKey("key").success);
  auto voice = sdk->CreateAudioProcessor(Host::LocalProcessor());
  ASSERT_TRUE(voice);
  sdk->GetModelVersions();  // waits until the login's models have been looked at, or HDF5 may be in use

  const auto child = [&] {
    constexpr const char* kReason = "The SDK was created in another process, before a fork";
    const std::vector<float> samples(160);
    EXPECT_EQ(sdk->ActivateApiKey("key").message, kReason);
    EXPECT_EQ(sdk->DeactivateUser().message, kReason);
    EXPECT_EQ(sdk->CachedActivateUser().result.message, kReason);
    EXPECT_EQ(sdk->CreateAudioProcessor(Host::LocalProcessor()), nullptr);
    EXPECT_EQ(voice->ProcessFrame({samples.data(), samples.size()}).samples, nullptr);
    voice.reset();
    sdk.reset();
    support::exit_child(testing::Test::HasFailure() ? 1 : 0);
  };
  EXPECT_EXIT(child(), testing::ExitedWithCode(0), "created in another process");
  EXPECT_TRUE(sdk->DeactivateUser().success) << "the parent's SDK goes on";
}

}  // namespace
}  // namespace talvo
