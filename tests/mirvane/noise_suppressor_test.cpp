// The packaged noise suppressor sounds in the library as on the bare runtime.
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>
#include <thread>

#include <gtest/gtest.h>

#include "mirvane/mirvane.h"
#include "models/bare_network.h"
#include "models/noisy_speech.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

TEST(VoiceConverter, GivesTheSamplesOfTheBareNetwork) {
  const std::string file = test::PackagedModels() + "/OB-NC1.0.ONNX.hdf5";
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  ASSERT_TRUE(voice->LoadUnifiedModel(file, "snc_model").ok());
  constexpr std::size_t kBlock = 320;
  test::BareNetwork bare(test::ReadBytes(file, "models/snc_model/model/model_graph"), kBlock);

  const std::vector<float> sound = test::NoisySpeech(test::Noise::Fan, 10).both;
  for (std::span<const float> rest = sound; rest.size() >= kBlock; rest = rest.subspan(kBlock)) {
    std::vector<float> block(rest.begin(), rest.begin() + kBlock);
    const std::span<const float> expected = bare.Run(block);
    ASSERT_TRUE(voice->ProcessSamples(block).ok());
    ASSERT_TRUE(std::ranges::equal(block, expected)) << rest.size() << " samples before the end";
  }
}

// What static objects hold goes after the runtime's own environment has gone.
TEST(VoiceConverter, MayOutliveTheRuntime) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  for (int i = 0; i < 50; ++i) {  // it went wrong about one time in ten
    EXPECT_EXIT(
        {
          static const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
          std::exit(voice->LoadUnifiedModel(test::TestModel("networks.hdf5"), "trimmed").ok() ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
  }
}

// The runtime takes itself apart beside a thread that still works.
TEST(VoiceConverter, MayBeInUseWhenTheProcessExits) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto program = [] {
    static std::atomic<int> loads = 0;
    std::thread([file = test::TestModel("networks.hdf5")] {
      for (std::vector<float> block(320);; ++loads) {
        const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
        if (voice->LoadUnifiedModel(file, "trimmed").ok()) voice->ProcessSamples(block);
      }
    }).detach();
    while (loads < 2) std::this_thread::yield();
    std::exit(0);
  };
  for (int i = 0; i < 10; ++i) EXPECT_EXIT(program(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace talvo::nn
