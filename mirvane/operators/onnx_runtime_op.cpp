// See onnx_runtime_op.h.
#include "operators/onnx_runtime_op.h"

#include <algorithm>
#include <span>
#include <stdexcept>
#include <string_view>

#include <nlohmann/json.hpp>

#include "operators/network_io.h"
#include "runtime/h5_utils.h"
#include "runtime/json.h"
#include "runtime/log.h"
#include "runtime/onnx_runtime_wrapper.h"

namespace talvo::nn {
namespace {

// Feeds blocks to an ONNX Runtime session and carries the network's states from one call to the
// next. Loading sorts the session's inputs by name and type, fixes their order in inputs_ and
// makes the tensors that last; then the states get their first values. forward points the changing
// inputs at the new block, runs the session, reads the result and then takes the states back.
// Names, tensors and states are tied together by position, so the order of binding matters.
Ort::Value NewFloatTensor(const std::vector<std::int64_t>& shape) {
  const Ort::AllocatorWithDefaultOptions allocator;
  return Ort::Value::CreateTensor<float>(allocator, shape.data(), shape.size());
}

// The tensor is a view: values must stay alive and keep its buffer until the run is over.
Ort::Value FloatTensor(const std::vector<float>& values, const std::vector<std::int64_t>& shape) {
  // ONNX Runtime only reads its inputs.
  return Ort::Value::CreateTensor<float>(ONNXRuntimeWrapper::getMemoryInfo(),
                                         const_cast<float*>(values.data()), values.size(), shape.data(),
                                         shape.size());
}

// The tensor looks at value itself, so a number written there later reaches the next run without a
// new tensor.
Ort::Value IntegerTensor(std::int64_t& value) {
  constexpr std::int64_t kOne = 1;
  return Ort::Value::CreateTensor<std::int64_t>(ONNXRuntimeWrapper::getMemoryInfo(), &value, 1, &kOne, 1);
}

PoolMatXf ReadMatrix(AllocationPool& pool, const Ort::Value& output) {
  const Ort::TensorTypeAndShapeInfo info = output.GetTensorTypeAndShapeInfo();
  if (info.GetElementType() != ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT)
    throw std::runtime_error("the result of the network is not float");
  return ToMatrix(pool, info.GetShape(), {output.GetTensorData<float>(), info.GetElementCount()});
}

// Walks nested arrays depth first and keeps only the order of the numbers: [[1, 2], [3]] becomes
// 1, 2, 3.
void flatten_json_to_floats(const nlohmann::json& value, std::vector<float>& out) {
  if (value.is_number()) {
    out.push_back(value.get<float>());
  } else if (value.is_array()) {
    for (const nlohmann::json& element : value) flatten_json_to_floats(element, out);
  } else {
    throw std::runtime_error(std::string("flatten_json_to_floats: expected number or array, got ") +
                             value.type_name());
  }
}

}  // namespace

void OnnxRuntimeOp::load(InferenceContext& ctx, hid_t group) {
  initial_total_trims_ = static_cast<std::int32_t>(loadDefaultInt64(group, "total_trims", 0));
  session_.load(ctx, group);
  cacheSessionMetadata();
  // initializeStates compares with the sizes that cacheSessionMetadata has found, and resetStates
  // copies into the tensors it has made, so the three keep this order.
  if (!states_.empty()) initializeStates();
  resetStates();
}

void OnnxRuntimeOp::cacheSessionMetadata() {
  const char* main_input = nullptr;
  std::vector<const char*> lengths;
  for (std::size_t i = 0; i < session_.inputNames.size(); ++i) {
    const std::string name = session_.inputNames[i];
    if (name == "speaker_embedding") {
      has_speaker_embedding_ = true;
    } else if (name == "sr") {
      has_sample_rate_ = true;
    } else if (const auto output = FindOutput(name + "_out")) {
      // Comes before the tests of the type, so that a float state isn't taken for the main input.
      AddState(i, *output);
    } else if (session_.getInputElementType(i) == ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT && !main_input) {
      main_input = session_.inputNames[i];
      main_input_shape_ = session_.getInputShape(i);
    } else if (session_.getInputElementType(i) == ONNX_TENSOR_ELEMENT_DATA_TYPE_INT64) {
      lengths.push_back(session_.inputNames[i]);
    }
  }
  if (!main_input) throw std::runtime_error("the network has no float input");
  // ONNX Runtime reports a dimension without a fixed size as -1. It becomes 0 here, which the two
  // flags below look for.
  for (std::int64_t& size : main_input_shape_) size = std::max<std::int64_t>(size, 0);
  dynamic_rows_ = !main_input_shape_.empty() && main_input_shape_[0] == 0;
  dynamic_cols_ = main_input_shape_.size() > 1 && main_input_shape_[1] == 0;

  // Counts down so that the lowest free index is written last: of the outputs y, h_out and z with
  // a state h, first z (2) and then y (0) is chosen.
  for (std::size_t i = session_.outputNames.size(); i-- > 0;)
    if (std::ranges::count(states_, i, &State::output_index) == 0) main_output_index_ = i;
  BindInputs(main_input, lengths);
  BindOutputs();
}

// Sets the positions that other methods count on: the main input is 0, the speaker embedding is 1
// if there is one, and the states come last in the order of states_.
void OnnxRuntimeOp::BindInputs(const char* main_input, const std::vector<const char*>& lengths) {
  const auto bind = [this](const char* name, Ort::Value value) {
    input_names_.push_back(name);
    inputs_.push_back(std::move(value));
  };
  // Null until forward puts in a view of the current block or voice.
  const auto later = [] { return Ort::Value(nullptr); };
  bind(main_input, later());
  if (has_speaker_embedding_) bind("speaker_embedding", later());
  if (has_sample_rate_) bind("sr", IntegerTensor(sample_rate_value_));
  for (const char* length : lengths) bind(length, IntegerTensor(length_value_));
  // All integer states look at this one number, which forward doesn't change.
  integer_state_value_ = has_speaker_embedding_ ? 1 : 0;
  for (const State& state : states_) {
    bind(state.name, state.is_integer ? IntegerTensor(integer_state_value_) : NewFloatTensor(state.shape));
  }
}

void OnnxRuntimeOp::BindOutputs() {
  for (std::size_t i = 0; i < session_.outputNames.size(); ++i) {
    const auto state = std::ranges::find(states_, i, &State::output_index);
    const bool stays = state != states_.end() && state->swaps;
    // Null makes ONNX Runtime allocate the output during the run. A swapping state needs its
    // second tensor from the start.
    outputs_.push_back(stays ? NewFloatTensor(state->shape) : Ort::Value(nullptr));
    if (!stays) new_outputs_.push_back(i);
  }
}

std::optional<std::size_t> OnnxRuntimeOp::FindOutput(const std::string& name) const {
  // The string_view makes this compare characters; two plain pointers would compare by address.
  const auto found = std::ranges::find(session_.outputNames, std::string_view(name));
  if (found == session_.outputNames.end()) return std::nullopt;
  return found - session_.outputNames.begin();
}

void OnnxRuntimeOp::AddState(std::size_t input_index, std::size_t output_index) {
  std::vector<std::int64_t> shape = session_.getInputShape(input_index);
  // A state needs memory before the first run, so an open dimension counts as 1: [2, -1, 64]
  // becomes [2, 1, 64] with 128 values.
  for (std::int64_t& size : shape) size = std::max<std::int64_t>(size, 1);
  State& state = states_.emplace_back();
  state.name = session_.inputNames[input_index];
  state.is_integer = session_.getInputElementType(input_index) == ONNX_TENSOR_ELEMENT_DATA_TYPE_INT64;
  state.output_index = output_index;
  // An output that still reports an open dimension as -1 doesn't equal the filled-in shape, so
  // such a state is copied instead.
  state.swaps = !state.is_integer && session_.getOutputShape(output_index) == shape &&
                session_.getOutputElementType(output_index) == ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT;
  // Zeros, unless the metadata brings other values. Has to be sized before shape is moved away.
  state.initial_values.resize(CountValues(shape));
  state.shape = std::move(shape);
}

Ort::Value& OnnxRuntimeOp::Input(const State& state) {
  // The index comes from the address, so state must be an element of states_, not a copy. With 5
  // inputs and 2 states, the second state is input 5 - 2 + 1 = 4.
  const auto place = static_cast<std::size_t>(&state - states_.data());
  return inputs_[inputs_.size() - states_.size() + place];
}

// For float states only: the tensor of an integer state holds a single int64.
std::span<float> OnnxRuntimeOp::ValuesOf(const State& state) {
  return {Input(state).GetTensorMutableData<float>(), state.initial_values.size()};
}

void OnnxRuntimeOp::initializeStates() {
  const std::string text = session_.getCustomMetadataValue("state_init_value");
  if (text.empty()) return;
  try {
    const nlohmann::json values = ParseJson(text);
    if (!values.is_object()) return;
    std::size_t initialized = 0;
    for (State& state : states_) {
      if (!values.contains(state.name)) continue;
      std::vector<float> floats;
      flatten_json_to_floats(values[state.name], floats);
      // A state with the wrong number of values keeps its zeros, like one that isn't named, and
      // the others are still read.
      if (floats.size() != state.initial_values.size()) continue;
      state.initial_values = std::move(floats);
      ++initialized;
    }
    if (initialized > 0)
      LogDebug("OnnxRuntimeOp: loaded {}/{} initial states from ONNX metadata", initialized, states_.size());
  } catch (const std::exception& error) {
    // Broken JSON, or an entry that is neither number nor array, fails the whole load.
    constexpr ErrorCode code = ErrorCode::ONNX_METADATA_ERROR;
    LogError("OnnxRuntimeOp: failed to parse state_init_values: {} [{}]", error.what(), to_string(code));
    throw Exception(code);
  }
}

void OnnxRuntimeOp::resetStates() {
  // Writes to whichever of a state's two tensors is the input at the moment.
  for (const State& state : states_)
    if (!state.is_integer) std::ranges::copy(state.initial_values, ValuesOf(state).begin());
  total_trims_ = initial_total_trims_;
}

PoolMatXf OnnxRuntimeOp::forward(InferenceContext& ctx, const PoolMatXf& input) {
  // The flags are needed because the first block overwrites the 0 in the shape. An open [0, 0]
  // becomes [1, 512] for a 1x512 block, and the next block can have another size.
  if (dynamic_rows_) main_input_shape_[0] = static_cast<std::int64_t>(input.rows);
  if (dynamic_cols_) main_input_shape_[1] = static_cast<std::int64_t>(input.cols);
  RequireWholeBlock(main_input_shape_, input);
  // This line and the next write to the members that the bound integer tensors look at.
  length_value_ = main_input_shape_.size() > 1 ? main_input_shape_[1] : static_cast<std::int64_t>(input.cols);
  sample_rate_value_ = static_cast<std::int64_t>(ctx.output_sample_rate);
  // Made anew in each call, as the view points into this call's input.
  inputs_[0] = FloatTensor(input.data, main_input_shape_);
  if (has_speaker_embedding_)
    inputs_[1] =
        FloatTensor(ctx.speaker_embedding, {static_cast<std::int64_t>(ctx.speaker_embedding.size())});

  // Drops the tensors of the last call; otherwise the run would write into them, and their shapes
  // may no longer fit.
  for (const std::size_t output : new_outputs_) outputs_[output] = Ort::Value(nullptr);
  session_.run(input_names_, inputs_, session_.outputNames, outputs_);
  PoolMatXf result = ReadMatrix(ctx.pool, outputs_[main_output_index_]);
  UpdateStates();
  TrimStart(result, total_trims_);
  return result;
}

void OnnxRuntimeOp::UpdateStates() {
  for (const State& state : states_) {
    if (state.is_integer) continue;
    TakeBack(state);
    // Checked after TakeBack, when the input tensor holds what the next run will read. Only the
    // spoilt state starts again; the others go on.
    if (!AllFinite(ValuesOf(state))) std::ranges::copy(state.initial_values, ValuesOf(state).begin());
  }
}

// Most states are never copied. Each has two tensors, made once, and what the network has written into one is
// what it reads next:
//
//              inputs_                          outputs_
//   block 1    x, h: tensor A  --> network -->  y, h_out: tensor B
//                          \______ swap ______________/
//   block 2    x, h: tensor B  --> network -->  y, h_out: tensor A
void OnnxRuntimeOp::TakeBack(const State& state) {
  Ort::Value& output = outputs_[state.output_index];
  if (state.swaps) {
    std::swap(Input(state), output);
    return;
  }
  const Ort::TensorTypeAndShapeInfo info = output.GetTensorTypeAndShapeInfo();
  if (info.GetElementType() != ONNX_TENSOR_ELEMENT_DATA_TYPE_FLOAT) return;
  const std::span<float> values = ValuesOf(state);
  // copy_n below reads as many values as the state has, so fewer would be read past their end. Of
  // a longer output only the beginning is used.
  if (info.GetElementCount() < values.size())
    throw std::runtime_error("a network's state came back with too few values");
  std::copy_n(output.GetTensorData<float>(), values.size(), values.begin());
}

}  // namespace talvo::nn
