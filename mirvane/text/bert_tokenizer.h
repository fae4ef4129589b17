// Turns a text into the input of a text network: the ids of its words and punctuation marks between the two
// framing tokens "[CLS]" and "[SEP]", with the bytes of the text that each stands for.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "text/wordpiece_tokenizer.h"

namespace talvo::nn {

// Which end of a text that is too long gets lost.
enum class TruncationSide : std::int32_t { Right = 0, Left = 1 };

// One entry per token; there is no padding.
struct BertEncoding {
  std::vector<std::int64_t> input_ids;
  std::vector<std::int64_t> attention_mask;  // 1 everywhere
  // From the first byte to before the last; (0, 0) for the framing tokens.
  std::vector<std::pair<std::int32_t, std::int32_t>> offsets;
};

class BertTokenizer {
 public:
  // A word or punctuation mark, from byte `start` to before byte `end`.
  struct BasicToken {
    std::string text;
    std::int32_t start;
    std::int32_t end;
    bool operator==(const BasicToken&) const = default;
  };

  void loadVocab(const std::string& text) { wordpiece_.loadVocab(text); }
  void setLowerCase(bool lowerCase) { wordpiece_.do_lower_case_ = lowerCase; }

  std::vector<BasicToken> basicTokenize(const std::string& text) const;
  // At most `maxLength` tokens, framing tokens included.
  BertEncoding encode(const std::string& text, int maxLength, TruncationSide side) const;
  BertEncoding encode(const std::string& text, int maxLength) const {
    return encode(text, maxLength, truncation_side_);
  }

  WordPieceTokenizer wordpiece_;
  TruncationSide truncation_side_ = TruncationSide::Right;
  // Texts that are one token wherever they stand, letter by letter. None may be the beginning of another.
  std::unordered_set<std::string> special_tokens_;

 private:
  // The tokens of the whole text, with their places in it.
  std::vector<SubToken> Tokenize(std::string_view text) const;
  void AppendWords(std::string_view text, std::size_t start, std::size_t end,
                   std::vector<SubToken>& tokens) const;
};

}  // namespace talvo::nn
