// Text from a speech network's output, one frame at a time. Together with BeamSearchDecoder it stands in for
// the vardek library, which we can't build here, with the calls that we make of it.
#pragma once

#include <cstddef>
#include <string>

#include "vardek/tokens.h"

namespace vardek {

class GreedyDecoder {
 public:
  GreedyDecoder(const void* tokenizer_model, std::size_t size);

  // Takes the likeliest class of each frame. The matrix has a row per frame and a column per class, the blank
  // last. The result is 0, or 1 when the classes aren't those of the tokenizer.
  int Decode(const float* data, int rows, int cols, std::string* text) const;

 private:
  Tokens tokens_;
};

}  // namespace vardek
