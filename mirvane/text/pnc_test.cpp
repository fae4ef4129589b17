// Punctuation and capitals: the windows that the network gets, and what becomes of its answers.
#include "text/pnc.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>

#include "models/test_models.h"
#include "text/pnc_windows.h"

namespace talvo::nn {
namespace {

using test::TestModel;

// A text of that many words, each of them one token with the id 100.
std::vector<Segment> WindowsOf(int words) {
  std::string text;
  while (words-- > 0) text += "word ";
  const WordPieceTokenizer tokenizer;
  return CutWindows(tokenize_query(tokenizer, text), tokenizer);
}

TEST(PnCWindows, Overlap) {
  const struct {
    int words;
    std::size_t length;
    std::vector<std::size_t> offsets;
  } cases[] = {
      {1, 3, {0}}, {61, 63, {0}}, {62, 64, {0}}, {63, 64, {0, 8}}, {100, 64, {0, 8, 16, 24, 32, 40}},
  };
  for (const auto& [words, length, offsets] : cases) {
    std::vector<std::size_t> found;
    for (const Segment& window : WindowsOf(words)) {
      EXPECT_EQ(window.input_ids.size(), length) << words;
      EXPECT_EQ(window.is_first, found.empty()) << words;
      found.push_back(window.word_offset);
    }
    EXPECT_EQ(found, offsets) << words;
  }

  const Segment last = WindowsOf(100).back();
  EXPECT_TRUE(last.is_last);
  EXPECT_THAT(std::vector(last.input_ids.end() - 4, last.input_ids.end()),
              testing::ElementsAre(100, 102, 0, 0));
  EXPECT_THAT(std::vector(last.attention_mask.end() - 4, last.attention_mask.end()),
              testing::ElementsAre(1, 1, 0, 0));
}

TEST(PnCWindows, MultiplyTheirProbabilitiesAwayFromTheEdges) {
  // How likely the second label is, for every word of each window.
  const double second_label[] = {0.4, 0.7, 0.01, 0.6, 0.5, 0.5};
  WordLabels labels;
  const std::vector<Segment> windows = WindowsOf(100);
  for (std::size_t i = 0; i < windows.size(); ++i) {
    std::vector<float> logits;
    for (std::size_t position = 0; position < windows[i].input_ids.size(); ++position) {
      logits.push_back(static_cast<float>(std::log(1 - second_label[i])));
      logits.push_back(static_cast<float>(std::log(second_label[i])));
    }
    labels.Add(windows[i], logits.data(), 2);
  }
  EXPECT_EQ(labels.Best(23), 0);  // the first window alone
  EXPECT_EQ(labels.Best(30), 1);  // the first two; it lies at the edge of the third
  EXPECT_EQ(labels.Best(32), 0);  // the first three
  EXPECT_EQ(labels.Best(99), 0);  // the last one, where both are as likely
  EXPECT_EQ(labels.Best(100), -1);
}

TEST(PnC, PunctuatesAndCapitalises) {
  MirvanePnC pnc;
  EXPECT_EQ(pnc.Process(" as  it is "), " as  it is ");
  ASSERT_TRUE(pnc.LoadUnifiedModel(TestModel("pnc.hdf5"), "both").ok());
  EXPECT_EQ(pnc.Process("\thello  bye now\nbye "), "Hello bye. now bye.");
  EXPECT_EQ(pnc.Process(" \n"), "");
  std::string text, expected;
  for (int i = 0; i < 200; ++i) {
    text += "hello you bye ";
    expected += "Hello you bye. ";
  }
  EXPECT_EQ(pnc.Process(text) + " ", expected);

  ASSERT_TRUE(pnc.LoadUnifiedModel(TestModel("pnc.hdf5"), "longer").ok());
  EXPECT_THROW(pnc.Process("bye"), std::runtime_error);
  for (const char* key : {"bad_config", "bad_length", "bad_label"})
    EXPECT_EQ(pnc.LoadUnifiedModel(TestModel("pnc.hdf5"), key).error(), ErrorCode::INTERNAL_ERROR) << key;
}

}  // namespace
}  // namespace talvo::nn
