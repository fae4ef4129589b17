// See branch_ops.h.
#include "operators/branch_ops.h"

#include <algorithm>
#include <functional>
#include <stdexcept>

#include "runtime/h5_utils.h"
#include "runtime/release_assert.h"

namespace talvo::nn {

// Runs two child operators, one after the other, on the same input and merges their matrices into
// one. Each child is loaded from its own subgroup before forward is called. Sums and products
// share Combine and differ only in the function they hand it; concatenation has its own loading
// and joining.
void ResidualOp::load(InferenceContext& ctx, hid_t group) {
  primary_.load(ctx, openGroup(group, "primary").id);
  residual_.load(ctx, openGroup(group, "residual").id);
}

template <typename Function>
PoolMatXf ResidualOp::Combine(InferenceContext& ctx, const PoolMatXf& input, Function function) {
  PoolMatXf result = primary_.forward(ctx, input);
  const PoolMatXf other = residual_.forward(ctx, input);
  // transform stops at the end of the shorter range, so unequal sizes would leave values
  // uncombined without a sign.
  if (result.data.size() != other.data.size())
    throw std::runtime_error("the branches of an operator return results of different sizes");
  std::ranges::transform(result.data, other.data, result.data.begin(), function);
  return result;
}

PoolMatXf DynamicResidualOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  return Combine(ctx, input, std::plus<float>());
}

PoolMatXf DynamicMulOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  return Combine(ctx, input, std::multiplies<float>());
}

void ConcatOp::load(InferenceContext& ctx, hid_t group) {
  const auto first = openGroup(group, "0");
  const auto second = openGroup(group, "1");
  first_.load(ctx, first.id);
  second_.load(ctx, second.id);
  const auto dim = static_cast<std::int32_t>(loadDefaultInt64(group, "dim", 0));
  // forward tells only 0 from the rest, so other values have to stop here.
  RELEASE_ASSERT(dim == 0 || dim == 1);
  dim_ = dim;
}

PoolMatXf ConcatOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  PoolMatXf top = first_.forward(ctx, input);
  const PoolMatXf other = second_.forward(ctx, input);
  if (dim_ == 0 ? top.cols != other.cols : top.rows != other.rows)
    throw std::runtime_error("the branches of a concatenation return results that don't fit together");
  if (dim_ == 0) {
    // With equal widths the rows simply continue: 2x3 and 4x3 give 18 values, which are 6x3.
    top.data.insert(top.data.end(), other.data.begin(), other.data.end());
    top.rows += other.rows;
    return top;
  }
  PoolMatXf joined{top.rows, top.cols + other.cols, {}};
  joined.data.reserve(top.data.size() + other.data.size());
  auto left = top.data.begin();
  auto right = other.data.begin();
  // Each joined row takes its part from both sides in turn: with 2x3 and 2x5, row 0 gets 3 values
  // from the left and 5 from the right, and the result is 2x8.
  for (std::uint64_t row = 0; row < joined.rows; ++row) {
    joined.data.insert(joined.data.end(), left, left + static_cast<std::ptrdiff_t>(top.cols));
    joined.data.insert(joined.data.end(), right, right + static_cast<std::ptrdiff_t>(other.cols));
    left += static_cast<std::ptrdiff_t>(top.cols);
    right += static_cast<std::ptrdiff_t>(other.cols);
  }
  return joined;
}

}  // namespace talvo::nn
