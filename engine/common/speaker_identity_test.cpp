// Which identities name somebody, and embeddings as text.
#include "common/speaker_identity.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

namespace talvo {
namespace {

TEST(SpeakerIdentity, NamesSomebodyByNumberOrEmbedding) {
  EXPECT_FALSE(ContainsValidSpeakerInfo({.speaker = -1, .valid = true}));
  EXPECT_TRUE(ContainsValidSpeakerInfo({.speaker = 0}));
  EXPECT_FALSE(ContainsValidSpeakerInfo({.speaker = std::vector<float>()}));
  EXPECT_TRUE(ContainsValidSpeakerInfo({.speaker = std::vector{0.5f}}));
  EXPECT_TRUE(ContainsSpeakerID({.speaker = 0}));
  EXPECT_TRUE(ContainsSpeakerEmbedding({.speaker = std::vector<float>()}));
}

TEST(SpeakerIdentity, KeepsAnEmbeddingBitForBit) {
  const std::vector embedding = {0.1f, -1e-42f, std::numeric_limits<float>::infinity()};
  EXPECT_EQ(Base64ToSpeakerEmbedding(SpeakerEmbeddingToBase64(embedding)), embedding);
  EXPECT_EQ(SpeakerEmbeddingToBase64({}), "");
  for (const char* broken : {"", "AAAA", "AAAAA", "not base64"}) {
    EXPECT_TRUE(Base64ToSpeakerEmbedding(broken).empty()) << broken;
  }
}

}  // namespace
}  // namespace talvo
