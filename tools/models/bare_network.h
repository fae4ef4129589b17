// A sound network run on ONNX Runtime and nothing else. Tests listen to networks with it; benchmarks compare
// the inference library with it.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <onnxruntime_cxx_api.h>

namespace talvo::test {

// The bytes of a dataset in a model file, such as the network "models/snc_model/model/model_graph".
// Throws std::runtime_error when they can't be read.
std::string ReadBytes(const std::string& file, const std::string& dataset);

// All buffers are bound once. A state, an input NAME with an output NAME_out, goes round from block to block.
class BareNetwork {
 public:
  BareNetwork(std::string_view graph, std::size_t block_length);

  // Converts one block of block_length samples. The result has the same length and lasts until the next call.
  std::span<const float> Run(std::span<const float> block);

 private:
  struct State {
    std::vector<float> now, next;
  };

  void Bind(const std::string& name, std::vector<std::int64_t> shape, std::vector<float>& values,
            bool output);
  std::vector<float> InitialValues(const std::string& state, std::size_t count) const;

  Ort::Env env_;
  Ort::Session session_;
  Ort::IoBinding binding_;
  std::vector<float> input_, output_;
  std::vector<State> states_;
};

}  // namespace talvo::test
