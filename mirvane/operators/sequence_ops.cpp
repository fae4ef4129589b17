// See sequence_ops.h.
#include "operators/sequence_ops.h"

#include <stdexcept>
#include <string>

#include "runtime/h5_utils.h"
#include "runtime/release_assert.h"

namespace talvo::nn {

// Runs child operators as a chain in which each result becomes the next child's input. RepeatOp
// makes its children in load, from the numbered groups of the model file, while
// LegacyDynamicSequentialOp is handed finished ones through append; either has to happen before
// forward, which throws or asserts on an empty chain. Both pass resetStates on to every child, in
// the order in which they run.
template <typename T>
void RepeatOp<T>::load(InferenceContext& ctx, hid_t group) {
  hsize_t count = 0;
  const herr_t status = H5Gget_num_objs(group, &count);
  RELEASE_ASSERT(status >= 0);
  for (hsize_t i = 0; i < count; ++i) {
    // The number of members serves as the number of children, so with three members exactly "0",
    // "1" and "2" are opened. A gap in the numbers or a member of another name would make this ask
    // for a group that isn't there.
    const auto child = openGroup(group, std::to_string(i));
    ops_.push_back(std::make_shared<T>());
    ops_.back()->load(ctx, child.id);
  }
}

template <typename T>
PoolMatXf RepeatOp<T>::forward(InferenceContext& ctx, const PoolMatXf& input) {
  RELEASE_ASSERT(!ops_.empty());
  PoolMatXf result = ops_[0]->forward(ctx, input);
  for (std::size_t i = 1; i < ops_.size(); ++i) result = ops_[i]->forward(ctx, result);
  return result;
}

template <typename T>
void RepeatOp<T>::resetStates() {
  for (const std::shared_ptr<T>& op : ops_) op->resetStates();
}

// The template's methods are defined in this source file, so other files can only link to the
// instances made here. A sequence of another type needs a line of its own.
template class RepeatOp<DynamicOp>;

PoolMatXf LegacyDynamicSequentialOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  if (ops_.empty()) throw std::runtime_error("the model file has no models");
  PoolMatXf result;
  for (std::size_t i = 0; i < ops_.size(); ++i) {
    // The first child reads the caller's input, because result is still empty at that point.
    result = ops_[i]->forward(ctx, i == 0 ? input : result);
    // The observer has to be called before the next round, which overwrites result.
    if (callback_) callback_(result, static_cast<int>(i));
  }
  return result;
}

void LegacyDynamicSequentialOp::resetStates() {
  for (const std::shared_ptr<Op>& op : ops_) op->resetStates();
}

}  // namespace talvo::nn
