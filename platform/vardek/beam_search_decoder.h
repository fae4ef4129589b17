// Text from a speech network's output, with the help of a language model.
//
// It follows the `beam_size` best texts through the frames, each with all the ways to say it. Every word of a
// text adds alpha times its logarithm in the language model, and beta. Of each frame it looks at the
// likeliest `cutoff_top_n` classes, and at no more than it takes to reach the probability `cutoff_prob`
// together.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "vardek/language_model.h"
#include "vardek/tokens.h"

namespace vardek {

class BeamSearchDecoder {
 public:
  // Throws std::runtime_error for a language model that can't be used and std::invalid_argument for sizes out
  // of range.
  BeamSearchDecoder(const void* tokenizer_model, std::size_t size, const std::string& language_model_path,
                    int beam_size, double alpha, double beta, double cutoff_prob, int cutoff_top_n);

  // As GreedyDecoder::Decode; the matrix holds natural logarithms of probabilities.
  int Decode(const float* data, int rows, int cols, std::string* text) const;

  int vocab_size() const { return tokens_.size(); }
  std::size_t get_dict_size() const { return language_model_.size(); }
  // The language model knows single words: not what follows what, and no parts of words.
  std::size_t get_max_order() const { return 1; }
  bool is_character_based() const { return false; }

 private:
  class Search;
  struct Class {
    int token;
    double logarithm;
  };
  std::vector<Class> LikeliestClasses(const float* frame) const;
  double WordScore(const std::string& word) const;

  Tokens tokens_;
  LanguageModel language_model_;
  int beam_size_;
  double alpha_;
  double beta_;
  double cutoff_prob_;
  int cutoff_top_n_;
};

}  // namespace vardek
