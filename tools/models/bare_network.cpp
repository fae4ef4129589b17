// HDF5 and ONNX Runtime with no layer of ours in between.
#include "models/bare_network.h"

#include <algorithm>
#include <set>
#include <stdexcept>

#include <hdf5.h>
#include <nlohmann/json.hpp>

namespace talvo::test {
namespace {

Ort::SessionOptions OneThread() {
  Ort::SessionOptions options;
  options.SetIntraOpNumThreads(1);
  return options;
}

std::set<std::string> OutputNames(const Ort::Session& session) {
  std::set<std::string> names;
  const Ort::AllocatorWithDefaultOptions allocator;
  for (std::size_t i = 0; i < session.GetOutputCount(); ++i) {
    names.insert(session.GetOutputNameAllocated(i, allocator).get());
  }
  return names;
}

}  // namespace

std::string ReadBytes(const std::string& file, const std::string& dataset) {
  const hid_t file_id = H5Fopen(file.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
  const hid_t id = file_id < 0 ? -1 : H5Dopen2(file_id, dataset.c_str(), H5P_DEFAULT);
  std::string bytes;
  bool read = false;
  if (id >= 0) {
    const hid_t space = H5Dget_space(id);
    bytes.resize(static_cast<std::size_t>(H5Sget_simple_extent_npoints(space)));
    read = H5Dread(id, H5T_NATIVE_UINT8, H5S_ALL, H5S_ALL, H5P_DEFAULT, bytes.data()) >= 0;
    H5Sclose(space);
    H5Dclose(id);
  }
  if (file_id >= 0) H5Fclose(file_id);
  if (!read) throw std::runtime_error("cannot read " + dataset + " of " + file);
  return bytes;
}

BareNetwork::BareNetwork(std::string_view graph, std::size_t block_length)
    : env_(ORT_LOGGING_LEVEL_WARNING),
      session_(env_, graph.data(), graph.size(), OneThread()),
      binding_(session_),
      input_(block_length),
      output_(block_length) {
  const Ort::AllocatorWithDefaultOptions allocator;
  const std::set<std::string> outputs = OutputNames(session_);
  const std::int64_t length = static_cast<std::int64_t>(block_length);
  const std::size_t count = session_.GetInputCount();
  states_.reserve(count);  // the tensors point into the states
  for (std::size_t i = 0; i < count; ++i) {
    const std::string name = session_.GetInputNameAllocated(i, allocator).get();
    if (!outputs.contains(name + "_out")) {
      Bind(name, {1, length}, input_, false);
      continue;
    }
    std::vector<std::int64_t> shape = session_.GetInputTypeInfo(i).GetTensorTypeAndShapeInfo().GetShape();
    std::size_t size = 1;
    for (std::int64_t& dimension : shape) {
      dimension = std::max<std::int64_t>(dimension, 1);
      size *= static_cast<std::size_t>(dimension);
    }
    State& state = states_.emplace_back(State{InitialValues(name, size), std::vector<float>(size)});
    Bind(name, shape, state.now, false);
    Bind(name + "_out", shape, state.next, true);
  }
  for (const std::string& name : outputs) {
    if (!name.ends_with("_out")) Bind(name, {1, length}, output_, true);
  }
}

void BareNetwork::Bind(const std::string& name, std::vector<std::int64_t> shape, std::vector<float>& values,
                       bool output) {
  const Ort::MemoryInfo memory = Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault);
  const Ort::Value tensor =
      Ort::Value::CreateTensor<float>(memory, values.data(), values.size(), shape.data(), shape.size());
  if (output) {
    binding_.BindOutput(name.c_str(), tensor);
  } else {
    binding_.BindInput(name.c_str(), tensor);
  }
}

std::vector<float> BareNetwork::InitialValues(const std::string& state, std::size_t count) const {
  const Ort::AllocatorWithDefaultOptions allocator;
  const auto text =
      session_.GetModelMetadata().LookupCustomMetadataMapAllocated("state_init_value", allocator);
  std::vector<float> values;
  if (text) values = nlohmann::json::parse(text.get()).value(state, values);
  values.resize(count);
  return values;
}

std::span<const float> BareNetwork::Run(std::span<const float> block) {
  if (block.size() != input_.size()) throw std::invalid_argument("a block of another length than bound");
  std::ranges::copy(block, input_.begin());
  session_.Run(Ort::RunOptions(), binding_);
  for (State& state : states_) std::ranges::copy(state.next, state.now.begin());
  return output_;
}

}  // namespace talvo::test
