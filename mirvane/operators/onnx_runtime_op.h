// Runs a network on ONNX Runtime. What its inputs are for is told by their names and types:
//
//   speaker_embedding     the voice to speak with
//   sr                    the output sample rate
//   NAME                  a state when there is an output NAME_out, which is fed back in the next call
//   first other float     the operator's input; dimensions without a size take that of the matrix
//   other int64           the length of the operator's input
//
// The first output that belongs to no state is the result. "total_trims" in the group is the number of values
// that are silenced at the start of a stream. The network's metadata "state_init_value", a JSON object, may
// hold the first values of its states.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "operators/op.h"
#include "runtime/onnx_session.h"

namespace talvo::nn {

class OnnxRuntimeOp : public Op {
 public:
  void load(InferenceContext& ctx, hid_t group) override;
  PoolMatXf forward(InferenceContext& ctx, const PoolMatXf& input) override;
  void resetStates() override;

 private:
  struct State {
    const char* name = nullptr;
    std::vector<std::int64_t> shape;
    bool is_integer = false;  // fed with integer_state_value_ for ever
    std::size_t output_index = 0;
    // The network gives the state back in the shape in which it takes it: the two tensors only change places.
    bool swaps = false;
    std::vector<float> initial_values;
  };

  void cacheSessionMetadata();
  std::optional<std::size_t> FindOutput(const std::string& name) const;
  void AddState(std::size_t input_index, std::size_t output_index);
  void initializeStates();
  void BindInputs(const char* main_input, const std::vector<const char*>& lengths);
  void BindOutputs();
  Ort::Value& Input(const State& state);
  std::span<float> ValuesOf(const State& state);
  void UpdateStates();
  void TakeBack(const State& state);

  OnnxSession session_;
  std::int32_t total_trims_ = 0;
  std::int32_t initial_total_trims_ = 0;
  std::vector<std::int64_t> main_input_shape_;
  bool dynamic_rows_ = false;
  bool dynamic_cols_ = false;
  bool has_speaker_embedding_ = false;
  bool has_sample_rate_ = false;
  std::vector<State> states_;
  std::size_t main_output_index_ = 0;

  // What the network is fed with. Most of the tensors are made once: the states' hold their values, the
  // others look at those below.
  std::vector<const char*> input_names_;
  std::vector<Ort::Value> inputs_;  // the states come last
  std::int64_t length_value_ = 0;
  std::int64_t sample_rate_value_ = 0;
  std::int64_t integer_state_value_ = 0;
  std::vector<Ort::Value> outputs_;
  std::vector<std::size_t> new_outputs_;  // those that the network makes anew in every call
};

}  // namespace talvo::nn
