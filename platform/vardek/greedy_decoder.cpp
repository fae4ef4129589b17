// Greedy decoding: a token said over several frames counts once, unless a blank lies in between.
#include "vardek/greedy_decoder.h"

#include <algorithm>

namespace vardek {

GreedyDecoder::GreedyDecoder(const void* tokenizer_model, std::size_t size)
    : tokens_({static_cast<const char*>(tokenizer_model), size}) {}

int GreedyDecoder::Decode(const float* data, int rows, int cols, std::string* text) const {
  if (cols != tokens_.size() + 1) return 1;
  std::vector<int> said;
  int before = tokens_.blank();
  for (int row = 0; row < rows; ++row, data += cols) {
    const int token = static_cast<int>(std::max_element(data, data + cols) - data);
    if (token != before && token != tokens_.blank()) said.push_back(token);
    before = token;
  }
  *text = tokens_.Text(said);
  return 0;
}

}  // namespace vardek
