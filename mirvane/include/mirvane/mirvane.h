// The inference library as its callers see it: everything that libmirvane exports.
#pragma once

#include <cstdint>
#include <string_view>

#define MIRVANE_API __attribute__((visibility("default")))

namespace talvo::nn {

// What went wrong, as every operation of the library reports it.
enum class ErrorCode : std::int32_t {
  INVALID_ARGUMENT = 0,
  MODEL_NOT_LOADED = 1,
  INTERNAL_ERROR = 2,
  INVALID_METADATA = 4,
  MODEL_KEY_REQUIRED = 5,
  MODEL_KEY_NOT_FOUND = 6,
  MODEL_LOAD_FAILED = 7,
  OPENVINO_CPU_ONLY = 8,
  ONNX_METADATA_ERROR = 9,
};

// The name of the code, or "UNKNOWN_ERROR".
MIRVANE_API std::string_view to_string(ErrorCode code);

}  // namespace talvo::nn
