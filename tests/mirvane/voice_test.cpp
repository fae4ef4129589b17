// Converting sound block by block.
#include <algorithm>
#include <memory>

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

using test::TestModel;

TEST(VoiceConverter, ConvertsBlocksUpToItsLimit) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("copy.hdf5"), "b").ok());
  // An empty block is fine, 800 samples are the most that is taken at first, and 801 are one too
  // many.
  for (const std::size_t length : {0, 800, 801}) {
    std::vector<float> block(length, 0.5f);
    const Result<void> converted = voice->ProcessSamples(block);
    EXPECT_EQ(converted.ok(), length <= 800);
    // The error is read only after a failure, thanks to the order of the two conditions.
    EXPECT_TRUE(converted.ok() || converted.error() == ErrorCode::INVALID_ARGUMENT);
    // Holds in both cases: the model copies its input, and a refused block is left alone.
    EXPECT_EQ(block, std::vector<float>(length, 0.5f));
  }
  // The limit can be raised while the model is loaded, and holds for the next block without
  // another load.
  EXPECT_TRUE(voice->SetMaxBufferSize(801).ok());
  std::vector<float> longer(801);
  EXPECT_TRUE(voice->ProcessSamples(longer).ok());
}

TEST(VoiceConverter, TellsTheRatesOfItsModel) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  // Asks for all three facts anew at each call and gives -1 for an error, so that one matcher can
  // check values and failures alike.
  const auto facts = [&] {
    const Result<std::uint32_t> all[] = {voice->GetInputFrequency(), voice->GetOutputFrequency(),
                                         voice->GetLookAhead()};
    std::vector<int> values;
    for (const Result<std::uint32_t>& fact : all)
      values.push_back(fact.ok() ? static_cast<int>(fact.value()) : -1);
    return values;
  };
  EXPECT_THAT(facts(), testing::ElementsAre(-1, -1, -1));
  ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("copy.hdf5"), "a").ok());
  EXPECT_THAT(facts(), testing::ElementsAre(16000, 8000, 320));
  // Loading replaces the model without an unload in between. The look-ahead must fall from 320 to
  // 0, so nothing of the first model may remain.
  ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("copy.hdf5"), "b").ok());
  EXPECT_THAT(facts(), testing::ElementsAre(16000, 16000, 0));
  ASSERT_TRUE(voice->UnloadModel().ok());
  // After the unload the converter answers as it did before its first model.
  EXPECT_THAT(facts(), testing::ElementsAre(-1, -1, -1));
}

TEST(VoiceConverter, KeepsTheBlockWhenThereIsNothingToConvertItWith) {
  const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
  std::vector<float> block{1, 2, 3};
  EXPECT_EQ(voice->ProcessSamples(block).error(), ErrorCode::MODEL_NOT_LOADED);
  // This file loads although it has nothing to convert sound with, so the failure comes with the
  // block and has another code than the one for no model at all.
  ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("no_models.hdf5"), "a").ok());
  EXPECT_EQ(voice->ProcessSamples(block).error(), ErrorCode::INTERNAL_ERROR);
  // Both failures were given the same block, so one look at the end covers them.
  EXPECT_THAT(block, testing::ElementsAre(1, 2, 3));
}

TEST(VoiceConverter, TellsOnceWhyItFailsForEveryBlock) {
  for (const auto& [key, why] :
       {std::pair("short_input", "input of shape [1, 2] doesn't take a block of 3 values"),
        {"failing", "Input shape:{1,3}, requested shape:{7}"}}) {
    const std::unique_ptr<IVoiceConverter> voice(MirvaneVoiceConverter_Create());
    ASSERT_TRUE(voice->LoadUnifiedModel(TestModel("networks.hdf5"), key).ok());
    // The length matters: the expected messages name three values and the shape {1,3}.
    std::vector<float> block(3);
    // Capturing starts after the load, so that only what the blocks cause is counted.
    testing::internal::CaptureStderr();
    for (int i = 0; i < 100; ++i) EXPECT_FALSE(voice->ProcessSamples(block).ok());
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_THAT(log, testing::HasSubstr(why));
    // A hundred blocks fail, and a message for each would give at least a hundred line breaks.
    EXPECT_LE(std::ranges::count(log, '\n'), 2) << log;  // the reason may end with a line break
  }
}

}  // namespace
}  // namespace talvo::nn
