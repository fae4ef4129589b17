// See text_model_base.h.
#include "text/text_model_base.h"

#include <algorithm>
#include <array>

#include "runtime/onnx_runtime_wrapper.h"

namespace talvo::nn {

// Ties the life of the text network's operator to that of the model in the base class. Loading and
// unloading drop the operator before they hand over to the base, and LoadTextModel() builds a new
// one from the key kept here and the path in the context. RunNetwork() needs that operator.
Result<void> TextModelBase::LoadUnifiedModel(const std::string& path, const std::string& modelKey) {
  text_model_op_.reset();
  model_key_ = modelKey;
  return MirvaneBase::LoadUnifiedModel(path, modelKey, nullptr, nullptr);
}

Result<void> TextModelBase::UnloadModel() {
  text_model_op_.reset();
  return MirvaneBase::UnloadModel();
}

void TextModelBase::LoadTextModel(const TextModelOp::PostLoadHook& hook) {
  // Built in a local first, so that a load() that throws leaves no half-loaded operator behind.
  auto loaded = std::make_unique<TextModelOp>();
  loaded->load(context(), context().model_path, model_key_, hook);
  text_model_op_ = std::move(loaded);
}

std::vector<Ort::Value> TextModelBase::RunNetwork(const std::vector<Input>& inputs) const {
  const OnnxSession& session = text_model_op_->session_;
  std::vector<const char*> names;
  std::vector<Ort::Value> tensors;
  for (const char* name : session.inputNames) {
    const auto input = std::ranges::find(inputs, std::string_view(name), &Input::name);
    if (input == inputs.end()) continue;
    std::vector<std::int64_t>& values = input->values;
    const std::array<std::int64_t, 2> shape = {1, static_cast<std::int64_t>(values.size())};
    names.push_back(name);
    // The tensor borrows the caller's numbers, which must stay put until run() returns.
    tensors.push_back(Ort::Value::CreateTensor<std::int64_t>(
        ONNXRuntimeWrapper::getMemoryInfo(), values.data(), values.size(), shape.data(), shape.size()));
  }
  return session.run(names, tensors, session.outputNames);
}

}  // namespace talvo::nn
