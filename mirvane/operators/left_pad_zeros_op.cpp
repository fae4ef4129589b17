// See left_pad_zeros_op.h.
#include "operators/left_pad_zeros_op.h"

#include <algorithm>
#include <stdexcept>

namespace talvo::nn {

// Widens a matrix by copying its rows to the right end of those of a zero-filled one; at the right
// width the input is moved through.
PoolMatXf LeftPadZerosOp::pad(InferenceContext&, PoolMatXf&& input, std::uint64_t n) const {
  // Multiplies first to lose less: 5 * 3 / 2 is 7, but 5 / 2 * 3 would be 6.
  const std::uint64_t width = n * multiplier_ / divisor_;
  if (input.cols == width) return std::move(input);
  if (input.cols > width) throw std::runtime_error("the input is wider than what it is padded to");
  PoolMatXf padded{input.rows, width, std::vector<float>(input.rows * width)};
  for (std::uint64_t row = 0; row < input.rows; ++row) {
    const float* const from = input.data.data() + row * input.cols;
    // Counts back from the row's end: with 3 columns in a width of 5, row 1 goes to 10 - 3 = 7.
    std::copy_n(from, input.cols, padded.data.data() + (row + 1) * width - input.cols);
  }
  return padded;
}

}  // namespace talvo::nn
