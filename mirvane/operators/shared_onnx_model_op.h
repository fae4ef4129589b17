// Runs a network that the file stores once, for several models, under "onnx_models". The operator's group
// names it ("model_name") and may choose OpenVINO ("runtime_type" "openvino") in place of ONNX Runtime.
#pragma once

#include <memory>

#include "operators/op.h"

namespace talvo::nn {

class SharedONNXModelOp : public Op {
 public:
  // Loads nothing when the group names no network or the file has none.
  void load(InferenceContext& ctx, hid_t group) override;
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;
  void resetStates() override;

 private:
  std::unique_ptr<Op> network_;
};

}  // namespace talvo::nn
