// Turns the output of a speech network into text: one row per frame, one column per class. The vardek library
// does the work; the tokenizer model tells it what the classes mean.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "vardek/beam_search_decoder.h"
#include "vardek/greedy_decoder.h"

namespace talvo::nn {

class STTDecoder {
 public:
  // An empty text when the matrix doesn't fit the tokenizer.
  virtual std::string Decode(const float* data, int rows, int cols) const = 0;
  virtual ~STTDecoder() = default;
};

class GreedyDecoder : public STTDecoder {
 public:
  explicit GreedyDecoder(std::string_view tokenizer_model);
  std::string Decode(const float* data, int rows, int cols) const override;

 private:
  vardek::GreedyDecoder decoder_;
};

struct BeamSearchParams {
  std::int32_t beam_size = 4;
  double alpha = 1.0;  // weight of the language model
  double beta = 0.0;   // bonus for every word
  double cutoff_prob = 1.0;
  std::int32_t cutoff_top_n = 40;
};

class BeamSearchDecoder : public STTDecoder {
 public:
  BeamSearchDecoder(std::string_view tokenizer_model, const std::string& language_model_path,
                    const BeamSearchParams& params);
  std::string Decode(const float* data, int rows, int cols) const override;

  // Of the language model.
  bool is_character_based() const { return decoder_.is_character_based(); }
  std::size_t get_dict_size() const { return decoder_.get_dict_size(); }
  std::size_t get_max_order() const { return decoder_.get_max_order(); }

 private:
  vardek::BeamSearchDecoder decoder_;
};

}  // namespace talvo::nn
