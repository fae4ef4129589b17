// A host's library that brings an ONNX Runtime of its own, as add-ons of scripting languages do.
#include <onnxruntime_c_api.h>

extern "C" const char* own_runtime_version() {
  return OrtGetApiBase()->GetVersionString();
}
