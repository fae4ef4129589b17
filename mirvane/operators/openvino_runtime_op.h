// Runs a network on OpenVINO. Its group holds the model as XML text ("model_graph") and binary weights
// ("model_weights"), and may hold "num_threads" and "total_trims" as for OnnxRuntimeOp.
//
// The inputs are "input", which takes the operator's input, then "speaker_embedding" if the network wants
// one, then states. A state NAME is fed back from the output NAME_out. The result is the first output that is
// called "output" or has "_out" in its name.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "openvino/ov_backend.h"
#include "operators/op.h"
#include "runtime/network_bytes.h"

namespace talvo::nn {

class OpenVINORuntimeOp : public Op {
 public:
  void load(InferenceContext& ctx, hid_t group) override;
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;
  void resetStates() override;

 private:
  struct State {
    openvino::OvPort input;
    std::string output;  // empty when the network never changes the state
    std::vector<float> values;
  };

  void extractModelInfo();
  void UpdateState(State& state);

  NetworkBytes weights_;  // read in place by the network
  std::unique_ptr<openvino::OvBackend> network_;
  std::vector<std::int64_t> main_input_shape_;
  std::string main_output_;
  bool has_speaker_embedding_ = false;
  std::vector<State> states_;
  std::int32_t total_trims_ = 0;
  std::int32_t initial_total_trims_ = 0;
};

}  // namespace talvo::nn
