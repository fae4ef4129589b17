// A gate that lets speech through and makes everything else silent. It asks the file's network
// "onnx_models/silero_vad" about every window of 32 ms, together with the 4 ms before it, and opens when the
// network's answer exceeds "threshold" (0.3 unless the group says otherwise). Works on the first row; others
// become silent.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "operators/onnx_runtime_op.h"
#include "operators/op.h"

namespace talvo::nn {

// resetStates changes nothing: a new stream goes on from the last one's context and network state.
class SileroVadOp : public Op {
 public:
  void load(InferenceContext& ctx, hid_t group) override;
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;

 private:
  std::unique_ptr<OnnxRuntimeOp> model_;
  float threshold_ = 0.3f;
  std::uint64_t window_samples_ = 0;
  std::uint64_t context_samples_ = 0;
  std::vector<float> context_;  // the end of the last block
};

}  // namespace talvo::nn
