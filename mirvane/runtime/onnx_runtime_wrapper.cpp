// See onnx_runtime_wrapper.h.
#include "runtime/onnx_runtime_wrapper.h"

#include <string>
#include <unordered_map>

#include "runtime/log.h"
#include "thread/thread.h"

namespace talvo::nn::ONNXRuntimeWrapper {
namespace {

// Builds the options that a session is made with, and holds the environment and memory description
// that all sessions share. getSessionOptions() sets the thread count and the two thread functions
// first, then adds at most one back-end by name. ONNX Runtime later calls StartWorker() and
// JoinWorker() for its worker threads, passing the handle from one to the other.
void getSessionOptions_DirectML(Ort::SessionOptions& options, int threads) {
  options.AppendExecutionProvider("DML", {{"performance_preference", "high_performance"},
                                          {"device_filter", "gpu"},
                                          {"disable_metacommands", "false"},
                                          {"enable_graph_capture", "false"}});
  LogInfo("ONNXRuntime DML EP - CPU Fallback: num_of_threads set as {}", threads);
}

void getSessionOptions_OpenVINO(Ort::SessionOptions& options, int threads) {
  options.AppendExecutionProvider_OpenVINO_V2(
      {{"device_type", "CPU"}, {"num_of_threads", std::to_string(threads)}});
  LogInfo("ONNXRuntime OV EP: num_of_threads set as {}", threads);
  LogInfo("ONNXRuntime OV EP - CPU Fallback: num_of_threads set as {}", threads);
}

// The runtime's own would take signals that are for the host.
OrtCustomThreadHandle StartWorker(void*, OrtThreadWorkerFn work, void* argument) {
  // The lambda copies both pointers, as the parameters may be gone before the worker runs. The
  // handle is the pthread_t itself, so nothing has to be freed after the join.
  const pthread_t thread = platform::StartThread("TalvoOnnxTd", [work, argument] { work(argument); });
  return reinterpret_cast<OrtCustomThreadHandle>(thread);  // NOLINT(performance-no-int-to-ptr)
}

void JoinWorker(OrtCustomThreadHandle thread) {
  pthread_join(reinterpret_cast<pthread_t>(thread), nullptr);
}

}  // namespace

// These two are never destroyed: a host's global variable may hold a model, and call it while the process ends.
Ort::Env& getEnv() {
  // Made by the first call, even when several threads come at once; later calls get the same one.
  static auto& environment = *new Ort::Env(ORT_LOGGING_LEVEL_WARNING, "ONNXRuntimeModel");
  return environment;
}

const Ort::MemoryInfo& getMemoryInfo() {
  static const auto& memory =
      *new Ort::MemoryInfo(Ort::MemoryInfo::CreateCpu(OrtArenaAllocator, OrtMemTypeDefault));
  return memory;
}

Ort::SessionOptions getSessionOptions(const std::string& provider, int threads) {
  Ort::SessionOptions options;
  options.SetIntraOpNumThreads(threads)
      .SetCustomCreateThreadFn(StartWorker)
      .SetCustomJoinThreadFn(JoinWorker);
  // The names are compared letter by letter, so "openvino" gets the CPU like an unknown name.
  if (provider == "DIRECTML") {
    getSessionOptions_DirectML(options, threads);
  } else if (provider == "OPENVINO") {
    getSessionOptions_OpenVINO(options, threads);
  } else {
    LogInfo("ONNXRuntime CPU EP: num_of_threads set as {}", threads);
  }
  return options;
}

}  // namespace talvo::nn::ONNXRuntimeWrapper
