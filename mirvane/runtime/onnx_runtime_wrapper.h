// ONNX Runtime as all sessions of the process share it.
#pragma once

#include <memory>

#include <onnxruntime_cxx_api.h>

namespace talvo::nn::ONNXRuntimeWrapper {

// Whoever keeps a session keeps the environment too: without it the session's end would wait for ever, and at
// the end of the process static objects go in an order that nobody controls.
std::shared_ptr<Ort::Env> getEnv();

// Where tensors over our own memory lie.
const Ort::MemoryInfo& getMemoryInfo();

// Options for the back-end "CPU", "DIRECTML" or "OPENVINO"; every other name means the first. They throw
// Ort::Exception when the installed ONNX Runtime lacks the back-end.
Ort::SessionOptions getSessionOptions(const std::string& provider, int threads);

}  // namespace talvo::nn::ONNXRuntimeWrapper
