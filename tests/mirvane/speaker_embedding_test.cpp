// Turning a recording into an embedding of the voice.
#include <limits>
#include <memory>

#include <gmock/gmock.h>

#include "mirvane/mirvane.h"
#include "models/test_models.h"

namespace talvo::nn {
namespace {

using testing::ElementsAre;

// The model returns the recording itself.
TEST(SpeakerEmbeddingExtractor, SplitsTheResultIntoEmbeddingAndVerdict) {
  const std::unique_ptr<ISpeakerEmbeddingExtractor> extractor(MirvaneSpeakerEmbeddingExtractor_Create());
  // Asking before a model is loaded gives an error of its own, unlike the recordings at the end
  // that are too short.
  EXPECT_EQ(extractor->ExtractSpeakerEmbeddingInfo({1, 2}).error(), ErrorCode::MODEL_NOT_LOADED);
  ASSERT_TRUE(extractor->LoadUnifiedModel(test::TestModel("one.hdf5"), "").ok());
  EXPECT_EQ(extractor->GetInputFrequency().value(), 16000u);

  // The verdict counts as true unless it equals zero. Negative zero equals zero, and NaN equals
  // nothing, so it is true.
  for (const auto& [verdict, valid] : {std::pair(1.0f, true), std::pair(0.0f, false), std::pair(-0.0f, false),
                                       std::pair(std::numeric_limits<float>::quiet_NaN(), true)}) {
    // The last value is the verdict and those before it are the embedding: 5, 6, 1 gives the
    // embedding 5, 6 and a valid voice.
    const Result<SpeakerEmbeddingInfo> info = extractor->ExtractSpeakerEmbeddingInfo({5, 6, verdict});
    ASSERT_TRUE(info.ok());
    EXPECT_THAT(std::get<std::vector<float>>(info.value().speaker), ElementsAre(5, 6));
    EXPECT_EQ(info.value().valid, valid) << verdict;
  }
  // One value would be a verdict without an embedding, and an empty result lacks even the verdict.
  EXPECT_EQ(extractor->ExtractSpeakerEmbeddingInfo({1}).error(), ErrorCode::INTERNAL_ERROR);
  EXPECT_EQ(extractor->ExtractSpeakerEmbeddingInfo({}).error(), ErrorCode::INTERNAL_ERROR);
}

}  // namespace
}  // namespace talvo::nn
