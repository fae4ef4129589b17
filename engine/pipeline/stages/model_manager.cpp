// What a model's holder logs.
#include "pipeline/stages/model_manager.h"

#include <stdexcept>

#include "common/log.h"

namespace talvo {

void ReportMissingReplacement() {
  Log().error("ModelManager::Reload failed: factory returned nullptr.");
}

void ThrowModelNotLoaded() {
  constexpr const char* kMessage = "ModelManager::Execute called before model is loaded.";
  Log().error(kMessage);
  throw std::runtime_error(kMessage);
}

}  // namespace talvo
