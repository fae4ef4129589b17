// Where an SDK's logs go: those of both halves, of the inference library, and the dumps of sound.
#pragma once

#include <string>

#include "common/files.h"
#include "talvo/init_params.h"

namespace talvo {

inline std::string LogsDirectory(const InitParamsBase& params) {
  return fs::join(params.storage_dir, "logs");
}

}  // namespace talvo
