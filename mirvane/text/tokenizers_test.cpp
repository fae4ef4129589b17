// What text networks get to see of a text.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "text/bert_tokenizer.h"

namespace talvo::nn {
namespace {

using testing::ElementsAre;
using testing::Pair;

// Runs the tokenizers on a vocabulary of eleven lines, small enough to work out each expected id
// by hand. The fixture loads it anew for each test, so a test may change the settings of its
// tokenizer. The cases go from whole encodings to single words, truncation, splitting and special
// tokens; the last test loads a vocabulary of its own.
class Tokenizers : public testing::Test {
 protected:
  Tokenizers() {
    tokenizer_.loadVocab("[PAD]\n[UNK]\n[CLS]\n[SEP]\nhello\nworld\n##s\n!\nun\n##aff\n##able\n");
  }

  BertTokenizer tokenizer_;
};

TEST_F(Tokenizers, EncodeATextWithThePlaceOfEveryToken) {
  const BertEncoding encoding = tokenizer_.encode("Hello worlds!", 16);
  // "Hello" is found in lower case as 4, "worlds" becomes 5 and "##s" 6, and "!" is 7; 2 and 3
  // frame them.
  EXPECT_THAT(encoding.input_ids, ElementsAre(2, 4, 5, 6, 7, 3));
  EXPECT_THAT(encoding.attention_mask, ElementsAre(1, 1, 1, 1, 1, 1));
  EXPECT_THAT(encoding.offsets,
              ElementsAre(Pair(0, 0), Pair(0, 5), Pair(6, 11), Pair(11, 12), Pair(12, 13), Pair(0, 0)));
}

TEST_F(Tokenizers, MakeWordsOfTheLongestPieces) {
  using Pieces = std::vector<SubToken>;
  const struct {
    std::string word;
    Pieces pieces;
  } cases[] = {
      {"unaffable", {{8, 0, 2}, {9, 2, 5}, {10, 5, 9}}},
      {"hellox", {{1, 0, 6}}},
      {std::string(101, 's'), {{1, 0, 101}}},
      {"", {}},
  };
  // One missing piece spoils the whole word: "hellox" starts with "hello", but there is no "##x".
  // The word of 101 bytes is one over the limit.
  for (const auto& [word, pieces] : cases) {
    EXPECT_EQ(tokenizer_.wordpiece_.tokenizeWithOffsets(word), pieces) << word;
  }
  EXPECT_THAT(tokenizer_.wordpiece_.tokenize("Unaffable"), ElementsAre(8, 9, 10));
  // With case kept, not even "U" is in the vocabulary.
  tokenizer_.setLowerCase(false);
  EXPECT_THAT(tokenizer_.wordpiece_.tokenize("Unaffable"), ElementsAre(1));
}

TEST_F(Tokenizers, DropTheTokensThatAreTooMany) {
  const struct {
    int length;
    TruncationSide side;
    std::vector<std::int64_t> ids;
  } cases[] = {
      {4, TruncationSide::Right, {2, 4, 5, 3}},
      {4, TruncationSide::Left, {2, 5, 7, 3}},
      {2, TruncationSide::Left, {2, 3}},
      {0, TruncationSide::Right, {2, 3}},
      {-9, TruncationSide::Right, {2, 3}},
      {std::numeric_limits<int>::min(), TruncationSide::Left, {2, 3}},
  };
  // The length includes the two framing tokens, so 4 leaves room for two of the ids 4, 5 and 7.
  // The side names the end that loses tokens, and the frame stays even for lengths below 2.
  for (const auto& [length, side, ids] : cases) {
    EXPECT_EQ(tokenizer_.encode("hello world!", length, side).input_ids, ids) << length;
  }
  EXPECT_THAT(tokenizer_.encode("hello world!", 4, TruncationSide::Left).offsets,
              ElementsAre(Pair(0, 0), Pair(6, 11), Pair(11, 12), Pair(0, 0)));
}

TEST_F(Tokenizers, SplitAtBlanksAndPunctuation) {
  using Words = std::vector<BertTokenizer::BasicToken>;
  const struct {
    std::string text;
    Words words;
  } cases[] = {
      {"a,b  c", {{"a", 0, 1}, {",", 1, 2}, {"b", 2, 3}, {"c", 5, 6}}},
      {"a\u00A0b", {{"a", 0, 1}, {"b", 3, 4}}},
      {"x—y", {{"x", 0, 1}, {"—", 1, 4}, {"y", 4, 5}}},
      {"中文", {{"中文", 0, 6}}},
      {"a\xFF\xE4\xB8", {{"a\xFF\xE4\xB8", 0, 4}}},  // cut off, and no UTF-8 before that
      {"\xC0\xA0", {{"\xC0\xA0", 0, 2}}},            // not a way to write a blank
      {" \t\r\n", {}},
  };
  // Offsets count bytes: the no-break space takes two, so the "b" after it starts at 3.
  for (const auto& [text, words] : cases) EXPECT_EQ(tokenizer_.basicTokenize(text), words) << text;
}

TEST_F(Tokenizers, KeepSpecialTokensWhole) {
  tokenizer_.special_tokens_ = {"[SEP]", "[MASK]"};
  const BertEncoding encoding = tokenizer_.encode("hello[SEP]world [MASK]", 16);
  // "[MASK]" stays whole but isn't in the vocabulary, so it gets the unknown id 1.
  EXPECT_THAT(encoding.input_ids, ElementsAre(2, 4, 3, 5, 1, 3));
  EXPECT_THAT(encoding.offsets,
              ElementsAre(Pair(0, 0), Pair(0, 5), Pair(5, 10), Pair(10, 15), Pair(16, 22), Pair(0, 0)));
  EXPECT_THAT(tokenizer_.encode("", 16).input_ids, ElementsAre(2, 3));
}

TEST(Vocabulary, NumbersItsLines) {
  WordPieceTokenizer tokenizer;
  // The explicit length keeps the zero byte at the end. The empty line still uses up id 1, and of
  // the two lines "a" the later one, 3, wins.
  tokenizer.loadVocab(std::string("[UNK]\r\n\na\na\nb\0", 14));
  EXPECT_THAT(tokenizer.tokenize("a"), ElementsAre(3));
  EXPECT_THAT(tokenizer.tokenize("b"), ElementsAre(4));
  EXPECT_EQ(tokenizer.unk_token_id_, 0);
  EXPECT_EQ(tokenizer.cls_token_id_, 101);
}

}  // namespace
}  // namespace talvo::nn
