// Error codes with their names, and what the model interfaces do by default.
#include "mirvane/mirvane.h"

namespace talvo::nn {

// Gives each error code its name, which Exception also uses as its message, and defines what the
// model interfaces do by default. Those defaults ignore their arguments and report nothing, except
// SetActiveDecoder(), which answers false for every decoder type.
std::string_view to_string(ErrorCode code) {
  switch (code) {
    case ErrorCode::INVALID_ARGUMENT:
      return "INVALID_ARGUMENT";
    case ErrorCode::MODEL_NOT_LOADED:
      return "MODEL_NOT_LOADED";
    case ErrorCode::INTERNAL_ERROR:
      return "INTERNAL_ERROR";
    case ErrorCode::INVALID_METADATA:
      return "INVALID_METADATA";
    case ErrorCode::MODEL_KEY_REQUIRED:
      return "MODEL_KEY_REQUIRED";
    case ErrorCode::MODEL_KEY_NOT_FOUND:
      return "MODEL_KEY_NOT_FOUND";
    case ErrorCode::MODEL_LOAD_FAILED:
      return "MODEL_LOAD_FAILED";
    case ErrorCode::OPENVINO_CPU_ONLY:
      return "OPENVINO_CPU_ONLY";
    case ErrorCode::ONNX_METADATA_ERROR:
      return "ONNX_METADATA_ERROR";
  }
  // Reached by numbers cast to ErrorCode that match no case. Without a default label above, the
  // compiler can warn when a new code has no case.
  return "UNKNOWN_ERROR";
}

Exception::Exception(ErrorCode code) : std::runtime_error(std::string(to_string(code))), code_(code) {}
Exception::~Exception() = default;

IModel::~IModel() = default;

bool ISTT::SetActiveDecoder(DecoderType) {
  return false;
}
void ISTT::LoadITN(const std::string&, const std::string&) {}
void ISTT::LoadPnCModel(const std::string&, const std::string&) {}

void IVadProcessor::SetMaxSegmentDurationMs(std::uint32_t) {}
void IVadProcessor::SetOffsetHoldMs(std::uint32_t) {}
void IVadProcessor::SetOffsetHoldCliffMs(std::uint32_t, std::uint32_t) {}
// This default drops the callback, so it never calls it.
void IVadProcessor::SetOnSpeechDetectedCallback(std::function<void()>) {}
void IVadProcessor::ResetStates() {}

}  // namespace talvo::nn
