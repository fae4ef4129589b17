// The input stage of every graph: the operator that the model's group describes. Blocks pass it as they are;
// pad() is for models that need their rows at a width of their own.
#pragma once

#include "operators/dynamic_op.h"
#include "operators/op.h"

namespace talvo::nn {

class LeftPadZerosOp : public Op {
 public:
  explicit LeftPadZerosOp(std::uint64_t divisor = 1, std::uint64_t multiplier = 1)
      : divisor_(divisor), multiplier_(multiplier) {}

  void load(InferenceContext& ctx, hid_t group) override { op_.load(ctx, group); }
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override {
    return op_.forward(ctx, input);
  }
  void resetStates() override { op_.resetStates(); }

  // Puts zeros in front of every row until it has n * multiplier / divisor columns. Throws std::runtime_error
  // when it has more.
  PoolMatXf pad(InferenceContext& ctx, PoolMatXf&& input, std::uint64_t n) const;

 private:
  DynamicOp op_;
  std::uint64_t divisor_;
  std::uint64_t multiplier_;
};

}  // namespace talvo::nn
