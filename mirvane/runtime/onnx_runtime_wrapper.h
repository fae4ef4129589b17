// ONNX Runtime as all sessions of the process share it.
#pragma once

#include <string>

#include <onnxruntime_cxx_api.h>

namespace talvo::nn::ONNXRuntimeWrapper {

// What all sessions are made in.
Ort::Env& getEnv();

// Where tensors over our own memory lie.
const Ort::MemoryInfo& getMemoryInfo();

// Options for the back-end "CPU", "DIRECTML" or "OPENVINO"; every other name means the first. They throw
// Ort::Exception when the installed ONNX Runtime lacks the back-end.
Ort::SessionOptions getSessionOptions(const std::string& provider, int threads);

}  // namespace talvo::nn::ONNXRuntimeWrapper
