// What the SDKs of a process share lasts from the first one's start to the last one's end.
#include "facade/process_share.h"

#include <gtest/gtest.h>

#include <optional>

#include "audio/dump/audio_dump_manager.h"
#include "support/temporary_directory.h"

namespace talvo {
namespace {

namespace files = std::filesystem;

InitParams Params(const support::TemporaryDirectory& storage, EnvironmentType environment) {
  InitParams params;
  params.storage_dir = storage.path();
  params.env = environment;
  return params;
}

void BeginARecording() {
  AudioDumpManager::GetInstance().StartAll();
  AudioDumpManager::GetInstance().ProcessAudio("stage", std::vector<float>(160), 16000, 1, false);
}

TEST(ProcessShare, TheFirstSdkDecidesAboutDumpsAndTheLastEndsThem) {
  const support::TemporaryDirectory first_storage, second_storage;
  {
    std::optional<ProcessShare> first(Params(first_storage, EnvironmentType::dev));
    const ProcessShare second(Params(second_storage, EnvironmentType::prod));
    first.reset();
    BeginARecording();
  }
  EXPECT_TRUE(files::remove_all(first_storage.path() / "logs") > 0);
  {
    const ProcessShare first(Params(first_storage, EnvironmentType::prod));
    const ProcessShare second(Params(second_storage, EnvironmentType::dev));
    BeginARecording();
  }
  EXPECT_TRUE(files::is_empty(first_storage.path()));
  EXPECT_TRUE(files::is_empty(second_storage.path()));
}

}  // namespace
}  // namespace talvo
