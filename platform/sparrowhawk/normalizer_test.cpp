// The stand-in for the text normaliser, set up from files as the real one is.
#include "sparrowhawk/normalizer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "support/temporary_directory.h"

namespace sparrowhawk {
namespace {

// Builds the normaliser's files step by step in a temporary directory, so that Setup fails first
// without any file, then without the table, and at last succeeds. The texts that follow try the
// splitting, the longest match, whole words, letters outside ASCII and bytes that aren't UTF-8.
TEST(Normalizer, ReplacesPhrasesSentenceBySentence) {
  const support::TemporaryDirectory directory;
  const std::string prefix = directory.path().string() + "/";
  Normalizer normalizer;
  EXPECT_FALSE(normalizer.Setup("settings", prefix));
  std::ofstream(prefix + "settings") << "anything";
  EXPECT_FALSE(normalizer.Setup("settings", prefix));
  std::filesystem::create_directory(prefix + "classify");
  std::ofstream(prefix + "classify/tokenize_and_classify.far") << "one\t1\none hundred\t100\nété\tsummer\n";
  ASSERT_TRUE(normalizer.Setup("settings", prefix));

  // The dot in "3.5" has no blank after it, and the blank at the end leaves no empty sentence
  // behind.
  EXPECT_THAT(normalizer.SentenceSplitter("One. Two? 3.5 is it! "),
              testing::ElementsAre("One.", "Two?", "3.5 is it!"));
  const struct {
    std::string spoken, written;
  } cases[] = {
      {"one one hundred, ONE hundreds", "1 100, 1 hundreds"},
      {"someone phoned once: one", "someone phoned once: 1"},
      {"ÉTÉ étés", "summer étés"},
      {"", ""},
  };
  for (const auto& [spoken, written] : cases) {
    // Old content has to go, even when the sentence is empty.
    std::string normalized = "left over";
    EXPECT_TRUE(normalizer.Normalize(spoken, &normalized));
    EXPECT_EQ(normalized, written);
  }
  std::string untouched;
  // 0xC3 begins a character of two bytes, and the second is missing.
  EXPECT_FALSE(normalizer.Normalize("one \xC3", &untouched));
}

}  // namespace
}  // namespace sparrowhawk
