// See pnc_windows.h.
#include "text/pnc_windows.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <sstream>

namespace talvo::nn {
namespace {

constexpr std::ptrdiff_t kTokens = 62;  // in a full window, without the two framing tokens
// Must not exceed the 30 positions that count in an inner window, 64 less two margins. Otherwise
// words between two windows would get no probabilities.
constexpr std::ptrdiff_t kStride = 8;
constexpr std::ptrdiff_t kMargin = 17;  // positions at an inner edge that don't count

std::vector<float> Softmax(const float* logits, std::size_t count) {
  std::vector<float> values(logits, logits + count);
  // Taking the largest away keeps every exponent at zero or below. A value of 100 would overflow a
  // float, and now the sum is at least 1. There must be at least one value.
  const float largest = *std::ranges::max_element(values);
  float sum = 0;
  for (float& value : values) sum += value = std::exp(value - largest);
  for (float& value : values) value /= sum;
  return values;
}

Segment CutWindow(const TokenizedQuery& query, const WordPieceTokenizer& tokenizer, std::ptrdiff_t start) {
  const std::ptrdiff_t count = std::ssize(query.token_ids);
  const std::ptrdiff_t end = std::min(count, start + kTokens);
  // All windows of a text have the same length: 64 from 62 tokens on, 12 for a text of 10. Of 100
  // tokens the window at 40 holds 60, so two positions are padding.
  const auto length = static_cast<std::size_t>(std::min(count, kTokens) + 2);

  Segment window;
  window.input_ids.reserve(length);
  window.input_ids.push_back(tokenizer.cls_token_id_);
  window.input_ids.insert(window.input_ids.end(), query.token_ids.begin() + start,
                          query.token_ids.begin() + end);
  window.input_ids.push_back(tokenizer.sep_token_id_);
  // Set before the ids are padded, so only real tokens and the two framing ones get a 1; the
  // resize below adds zeros.
  window.attention_mask.assign(window.input_ids.size(), 1);
  window.input_ids.resize(length);
  window.attention_mask.resize(length);
  window.token_type_ids.resize(length);

  const auto first_word_start = query.word_start.begin() + start;
  window.word_start.resize(length);
  // Shifted by one for the framing token in front: position p is token start + p - 1. Framing and
  // padding stay false and never count as words.
  std::copy(first_word_start, query.word_start.begin() + end, window.word_start.begin() + 1);
  // Counts the words that begin before the window. If the window starts inside a word, the rest of
  // that word has no mark, so the first mark in the window belongs to exactly this word number.
  window.word_offset = std::count(query.word_start.begin(), first_word_start, true);
  window.is_first = start == 0;
  window.is_last = end == count;
  return window;
}

}  // namespace

TokenizedQuery tokenize_query(const WordPieceTokenizer& tokenizer, const std::string& text) {
  TokenizedQuery query;
  std::istringstream stream(text);
  for (std::string word; stream >> word;) {
    const std::vector<std::int32_t> ids = tokenizer.tokenize(word);
    query.token_ids.insert(query.token_ids.end(), ids.begin(), ids.end());
    query.word_start.push_back(true);
    // Fills up with false to the number of tokens, so only the first piece of a word is marked:
    // three pieces give true, false, false.
    query.word_start.resize(query.token_ids.size());
    query.words.push_back(std::move(word));
  }
  return query;
}

std::vector<Segment> CutWindows(const TokenizedQuery& query, const WordPieceTokenizer& tokenizer) {
  std::vector<Segment> windows;
  // Stops at the first window that reaches the last token: 62 tokens need one window, 63 need two,
  // 100 need six, the last from 40.
  for (std::ptrdiff_t start = 0; windows.empty() || !windows.back().is_last; start += kStride) {
    windows.push_back(CutWindow(query, tokenizer, start));
  }
  return windows;
}

// Windows have to be added from left to right. A word is then either the next new one or already
// there, and at() throws if one was left out. The margin is skipped only where a neighbouring
// window covers it, not at the ends of the text.
void WordLabels::Add(const Segment& window, const float* logits, std::size_t labels) {
  const std::ptrdiff_t length = std::ssize(window.word_start);
  const std::ptrdiff_t first = window.is_first ? 0 : kMargin;
  const std::ptrdiff_t end = window.is_last ? length : length - kMargin;
  // Words that begin inside the skipped margin still have to be counted, or the numbers would be
  // off for the rest.
  std::size_t word =
      window.word_offset + std::count(window.word_start.begin(), window.word_start.begin() + first, true);
  for (std::ptrdiff_t position = first; position < end; ++position) {
    if (!window.word_start[position]) continue;
    const std::vector<float> seen = Softmax(logits + position * labels, labels);
    if (word == probabilities_.size()) {
      probabilities_.push_back(seen);
    } else {
      std::vector<float>& product = probabilities_.at(word);
      // Multiplying lets a confident window outvote doubtful ones. Label 1 at 0.4 and then 0.7
      // leads with 0.28 to 0.18; a third window that gives it 0.01 turns that round.
      std::ranges::transform(product, seen, product.begin(), std::multiplies<>());
    }
    ++word;
  }
}

int WordLabels::Best(std::size_t word) const {
  if (word >= probabilities_.size()) return -1;
  const std::vector<float>& product = probabilities_[word];
  // Among equals the lowest label wins, as max_element returns the first.
  return static_cast<int>(std::ranges::max_element(product) - product.begin());
}

}  // namespace talvo::nn
