// Turns one word into the token ids that a text network was trained on.
//
// A word that is not in the vocabulary is made of the longest pieces that are; a piece that doesn't begin the
// word stands there with "##" in front. A word that can't be made of pieces is one unknown token.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace talvo::nn {

// A piece of a word, from byte `start` to before byte `end`.
struct SubToken {
  std::int32_t id;
  std::size_t start;
  std::size_t end;
  bool operator==(const SubToken&) const = default;
};

class WordPieceTokenizer {
 public:
  // Replaces the vocabulary: one token per line, its id is the number of the line.
  void loadVocab(const std::string& text);

  std::vector<SubToken> tokenizeWithOffsets(const std::string& word) const;
  // The ids alone.
  std::vector<std::int32_t> tokenize(const std::string& word) const;

  std::unordered_map<std::string, std::int32_t> vocab_;
  // The usual ids, for vocabularies that don't have these tokens.
  std::int32_t cls_token_id_ = 101;
  std::int32_t sep_token_id_ = 102;
  std::int32_t pad_token_id_ = 0;
  std::int32_t unk_token_id_ = 100;
  bool do_lower_case_ = true;                    // ASCII letters only
  std::int32_t max_input_chars_per_word_ = 100;  // in bytes; a longer word is unknown
};

}  // namespace talvo::nn
