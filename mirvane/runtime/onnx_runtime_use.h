// Keeps ONNX Runtime out of use while the process exits.
//
// It takes itself apart in exit handlers, and crashes when a network is loaded or run meanwhile. Threads of the
// SDK and of its host may still do both. So a handler of ours comes first: it waits for the uses that are under
// way, and none begins afterwards.
#pragma once

namespace talvo::nn {

class OnnxRuntimeUse {
 public:
  // To be made when there is an environment already: exit handlers run in reverse order. Throws
  // std::runtime_error once the process exits.
  OnnxRuntimeUse();
  ~OnnxRuntimeUse();
  OnnxRuntimeUse(const OnnxRuntimeUse&) = delete;
  OnnxRuntimeUse& operator=(const OnnxRuntimeUse&) = delete;
};

}  // namespace talvo::nn
