// Cuts a transcript into windows for a network that labels words, and finds the best label of each word.
//
// The windows overlap, so that most words are seen several times with different surroundings. What the
// network says about a word in each of them is multiplied; only words near an inner edge of a window don't
// count there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "text/wordpiece_tokenizer.h"

namespace talvo::nn {

struct TokenizedQuery {
  std::vector<std::int32_t> token_ids;
  std::vector<bool> word_start;  // one per token
  std::vector<std::string> words;
};

// One network input: a framing token, the tokens, another framing token, and zeros.
struct Segment {
  std::vector<std::int64_t> input_ids;
  std::vector<std::int64_t> attention_mask;
  std::vector<std::int64_t> token_type_ids;
  std::vector<bool> word_start;
  std::size_t word_offset = 0;  // words that begin before the window
  bool is_first = false;
  bool is_last = false;
};

TokenizedQuery tokenize_query(const WordPieceTokenizer& tokenizer, const std::string& text);
std::vector<Segment> CutWindows(const TokenizedQuery& query, const WordPieceTokenizer& tokenizer);

// What one output of the network says about the words.
class WordLabels {
 public:
  // `logits` holds one row of `labels` values for each position of the window.
  void Add(const Segment& window, const float* logits, std::size_t labels);
  // The likeliest label; -1 for a word that no window has shown.
  int Best(std::size_t word) const;

 private:
  std::vector<std::vector<float>> probabilities_;  // by word
};

}  // namespace talvo::nn
