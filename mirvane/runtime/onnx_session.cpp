// See onnx_session.h.
#include "runtime/onnx_session.h"

#include <stdexcept>

#include "runtime/h5_utils.h"
#include "runtime/onnx_check.h"
#include "runtime/onnx_runtime_use.h"
#include "runtime/onnx_runtime_wrapper.h"
#include "runtime/thread_count.h"

namespace talvo::nn {
namespace {

// Loads a network from an HDF5 group into an ONNX Runtime session, then runs it and answers
// questions about its inputs and outputs. load() comes first: it picks provider and threads,
// checks the bytes, makes the session and stores the names that callers can pass to run(). Making
// a session and running it each hold an OnnxRuntimeUse, so neither starts once the process exits.
// The four shape and type getters go through WithTensorInfo().
std::string ChooseProvider(const InferenceContext& ctx, hid_t group) {
  if (!has_parameter(group, "use_execution_provider")) return std::string(to_string(ctx.provider));
  return readDatasetBytes(group, "use_execution_provider");
}

// What the network says about one of its inputs or outputs.
template <typename Function>
auto WithTensorInfo(const Ort::TypeInfo& type, Function function) {
  if (type.GetONNXType() != ONNX_TYPE_TENSOR)
    throw std::runtime_error("an input or output of the network is no tensor");
  // The tensor info is only a view into `type`, so the function has to take out what it needs
  // while `type` lives.
  return function(type.GetTensorTypeAndShapeInfo());
}

}  // namespace

void OnnxSession::load(const InferenceContext& ctx, hid_t group) {
  const std::string provider = ChooseProvider(ctx, group);
  const int threads = ChooseThreads(ctx, group);
  NetworkBytes graph = loadOnnxModelGraph(group, "model_graph");
  CheckNetwork(graph);
  Ort::Env& environment = ONNXRuntimeWrapper::getEnv();
  // Made after getEnv(), so that its exit handler runs before those of the environment.
  const OnnxRuntimeUse use;
  session_ = std::make_unique<Ort::Session>(environment, graph.data(), std::string_view(graph).size(),
                                            ONNXRuntimeWrapper::getSessionOptions(provider, threads));
  cacheNameMetadata();
}

// Copies all names before taking a pointer to one: names_ moves its strings when it grows, and a
// short string keeps its letters inside itself. With two inputs and one output, the first two
// pointers go to inputNames, which is then full, and the third to outputNames.
void OnnxSession::cacheNameMetadata() {
  const Ort::AllocatorWithDefaultOptions allocator;
  const std::size_t inputs = session_->GetInputCount();
  const std::size_t outputs = session_->GetOutputCount();
  for (std::size_t i = 0; i < inputs; ++i)
    names_.emplace_back(session_->GetInputNameAllocated(i, allocator).get());
  for (std::size_t i = 0; i < outputs; ++i)
    names_.emplace_back(session_->GetOutputNameAllocated(i, allocator).get());
  for (const std::string& name : names_)
    (inputNames.size() < inputs ? inputNames : outputNames).push_back(name.c_str());
}

std::vector<Ort::Value> OnnxSession::run(const std::vector<const char*>& inputNames,
                                         const std::vector<Ort::Value>& inputs,
                                         const std::vector<const char*>& outputNames) const {
  std::vector<Ort::Value> outputs;
  // Empty values make ONNX Runtime allocate the results. They are added one by one because
  // Ort::Value can't be copied.
  for (std::size_t i = 0; i < outputNames.size(); ++i) outputs.emplace_back(nullptr);
  run(inputNames, inputs, outputNames, outputs);
  return outputs;
}

void OnnxSession::run(const std::vector<const char*>& inputNames, const std::vector<Ort::Value>& inputs,
                      const std::vector<const char*>& outputNames, std::vector<Ort::Value>& outputs) const {
  // The runtime would log each failure that it throws. Whoever catches it knows whether that is news.
  static const auto& quietly =
      *new Ort::RunOptions(std::move(Ort::RunOptions().SetRunLogSeverityLevel(ORT_LOGGING_LEVEL_FATAL)));
  const OnnxRuntimeUse use;
  // ONNX Runtime learns only the two sizes given here: inputNames needs at least as many entries
  // as inputs, and outputs at least as many as outputNames.
  session_->Run(quietly, inputNames.data(), inputs.data(), inputs.size(), outputNames.data(), outputs.data(),
                outputNames.size());
}

std::vector<std::int64_t> OnnxSession::getInputShape(std::size_t index) const {
  return WithTensorInfo(session_->GetInputTypeInfo(index),
                        [](const auto& tensor) { return tensor.GetShape(); });
}

std::vector<std::int64_t> OnnxSession::getOutputShape(std::size_t index) const {
  return WithTensorInfo(session_->GetOutputTypeInfo(index),
                        [](const auto& tensor) { return tensor.GetShape(); });
}

ONNXTensorElementDataType OnnxSession::getInputElementType(std::size_t index) const {
  return WithTensorInfo(session_->GetInputTypeInfo(index),
                        [](const auto& tensor) { return tensor.GetElementType(); });
}

ONNXTensorElementDataType OnnxSession::getOutputElementType(std::size_t index) const {
  return WithTensorInfo(session_->GetOutputTypeInfo(index),
                        [](const auto& tensor) { return tensor.GetElementType(); });
}

// No session, no such key and a failed lookup all give an empty text, so a caller can't tell them
// from a value that is empty.
std::string OnnxSession::getCustomMetadataValue(const std::string& key) const {
  if (!session_) return "";
  try {
    const Ort::AllocatorWithDefaultOptions allocator;
    const Ort::AllocatedStringPtr value =
        session_->GetModelMetadata().LookupCustomMetadataMapAllocated(key.c_str(), allocator);
    return value ? value.get() : "";
  } catch (const Ort::Exception&) {
    return "";
  }
}

}  // namespace talvo::nn
