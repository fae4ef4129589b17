// Returns its input as it is.
#pragma once

#include "operators/op.h"

namespace talvo::nn {

class CopyOp : public Op {
 public:
  void load(InferenceContext&, hid_t) override {}
  PoolMatXf forward(InferenceContext&, const PoolMatXf& input) override { return input; }
};

}  // namespace talvo::nn
