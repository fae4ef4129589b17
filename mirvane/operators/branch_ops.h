// Operators that give their input to two branches and combine what comes back. The results must fit together;
// forward throws std::runtime_error when they don't. resetStates does not reach the branches.
#pragma once

#include "operators/dynamic_op.h"
#include "operators/op.h"

namespace talvo::nn {

// The branches are the groups "primary" and "residual".
class ResidualOp : public Op {
 public:
  void load(InferenceContext& ctx, hid_t group) override;

 protected:
  // Combines the values one by one into the primary result.
  template <typename Function>
  PoolMatXf Combine(InferenceContext& ctx, const PoolMatXf& input, Function function);

 private:
  DynamicOp primary_;
  DynamicOp residual_;
};

class DynamicResidualOp : public ResidualOp {
 public:
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;
};

class DynamicMulOp : public ResidualOp {
 public:
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;
};

// The branches are the groups "0" and "1". "dim" tells how their results are joined: 0 puts the rows of the
// second under those of the first, 1 continues each row.
class ConcatOp : public Op {
 public:
  void load(InferenceContext& ctx, hid_t group) override;
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;

 private:
  DynamicOp first_;
  DynamicOp second_;
  std::int32_t dim_ = 0;
};

class DynamicConcatOp : public ConcatOp {};

}  // namespace talvo::nn
