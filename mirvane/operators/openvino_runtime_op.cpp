// See openvino_runtime_op.h.
#include "operators/openvino_runtime_op.h"

#include <algorithm>
#include <span>
#include <stdexcept>

#include "operators/network_io.h"
#include "runtime/h5_utils.h"
#include "runtime/log.h"
#include "runtime/thread_count.h"

namespace talvo::nn {
namespace {

using openvino::OvPort;
using openvino::OvTensor;

// Runs a network on OpenVINO and keeps its float states between calls in plain vectors. Loading
// compiles the network, sorts its inputs into main input, speaker embedding and states, and pairs
// the states with the outputs that renew them. forward sets the inputs, infers, reads the main
// output and copies the states back for the next block. Integer states aren't carried over: they
// are fed with a constant.
std::span<const float> FloatsOf(const OvTensor& tensor) {
  if (tensor.element_type != "f32") throw std::runtime_error("the result of the network is not float");
  return {static_cast<const float*>(tensor.data), CountValues(tensor.shape)};
}

}  // namespace

void OpenVINORuntimeOp::load(InferenceContext& ctx, hid_t group) {
  initial_total_trims_ = static_cast<std::int32_t>(loadDefaultInt64(group, "total_trims", 0));
  const int threads = ChooseThreads(ctx, group);
  const NetworkBytes xml = loadOnnxModelGraph(group, "model_graph");
  weights_ = loadOnnxModelGraph(group, "model_weights");
  LogInfo("OpenVINORuntime: num_of_threads set as {}", threads);
  network_ = openvino::CompileOvModel(xml, weights_, threads);
  // Needs the compiled network, and finds the states that resetStates then goes through.
  extractModelInfo();
  resetStates();
}

void OpenVINORuntimeOp::extractModelInfo() {
  const std::vector<OvPort>& inputs = network_->Inputs();
  if (inputs.empty() || inputs[0].name != "input")
    throw std::runtime_error("the first input of the network is not \"input\"");
  main_input_shape_ = inputs[0].shape;
  for (std::size_t i = 1; i < inputs.size(); ++i) {
    if (inputs[i].name != "speaker_embedding") {
      // The values start as zeros, 128 of them for a shape of [2, 1, 64]. The output's name stays
      // empty until a match is found below.
      states_.push_back({inputs[i], "", std::vector<float>(CountValues(inputs[i].shape))});
    } else if (i == 1) {
      has_speaker_embedding_ = true;
    } else {
      throw std::runtime_error("\"speaker_embedding\" is not the second input of the network");
    }
  }
  for (const OvPort& output : network_->Outputs()) {
    if (output.name != "output" && output.name.find("_out") == std::string::npos) continue;
    if (main_output_.empty()) {
      // The first output that passes the filter is the result and isn't matched to a state. Of
      // those after it, "h_out" would renew the state "h".
      main_output_ = output.name;
      continue;
    }
    for (State& state : states_) {
      if (state.input.name + "_out" != output.name) continue;
      // UpdateState leaves a state alone when its output is i64, so a float state paired with one
      // would never change.
      if (output.element_type == "i64" && state.input.element_type != "i64")
        throw std::runtime_error("a state of the network changes its type");
      state.output = output.name;
    }
  }
  if (main_output_.empty()) throw std::runtime_error("the network has no output");
}

void OpenVINORuntimeOp::resetStates() {
  for (State& state : states_) std::ranges::fill(state.values, 0.0f);
  total_trims_ = initial_total_trims_;
}

PoolMatXf OpenVINORuntimeOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  // Only the last dimension may be open, and a block fills it for good: [1, 0] becomes [1, 512]
  // with 512 columns, and later blocks have to fit that shape.
  if (!main_input_shape_.empty() && main_input_shape_.back() == 0)
    main_input_shape_.back() = static_cast<std::int64_t>(input.cols);
  RequireWholeBlock(main_input_shape_, input);
  network_->SetInput("input", {"f32", main_input_shape_, input.data.data()});
  const std::vector<float>& embedding = ctx.speaker_embedding;
  if (has_speaker_embedding_ && !embedding.empty())
    network_->SetInput("speaker_embedding",
                       {"f32", {static_cast<std::int64_t>(embedding.size())}, embedding.data()});
  // Declared outside the loop because the tensors hold its address; it stays in scope until Infer
  // has returned.
  const std::int64_t integer_state = has_speaker_embedding_ ? 1 : 0;
  for (const State& state : states_) {
    const bool integer = state.input.element_type == "i64";
    network_->SetInput(state.input.name, integer ? OvTensor{"i64", {1}, &integer_state}
                                                 : OvTensor{"f32", state.input.shape, state.values.data()});
  }
  network_->Infer();

  const OvTensor output = network_->Output(main_output_);
  // ToMatrix takes other numbers of dimensions too; here only rows and columns, with or without a
  // batch in front, are let through.
  if (output.shape.size() != 2 && output.shape.size() != 3)
    throw std::runtime_error("Unsupported output shape size");
  PoolMatXf result = ToMatrix(ctx.pool, output.shape, FloatsOf(output));
  // A state without a matching output keeps its zeros in every block.
  for (State& state : states_)
    if (!state.output.empty()) UpdateState(state);
  TrimStart(result, total_trims_);
  return result;
}

void OpenVINORuntimeOp::UpdateState(State& state) {
  const OvTensor output = network_->Output(state.output);
  if (output.element_type == "i64") return;  // such a state is fed with a value of its own
  if (output.element_type != "f32")
    throw std::runtime_error("Unsupported state output type: " + output.element_type);
  const std::span<const float> values = FloatsOf(output);
  // The vector keeps the size it got from the input's shape: a shorter output can't fill it, and a
  // longer one gives only its first values.
  if (values.size() < state.values.size())
    throw std::runtime_error("a state of the network came back with too few values");
  std::copy_n(values.begin(), state.values.size(), state.values.begin());
  // Zeros are also what resetStates gives, so this state alone begins anew.
  if (!AllFinite(state.values)) std::ranges::fill(state.values, 0.0f);
}

}  // namespace talvo::nn
