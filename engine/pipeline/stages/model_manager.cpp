// What a model's holder knows of files, and what it logs.
#include "pipeline/stages/model_manager.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <stdexcept>

#include "common/log.h"

namespace talvo {

std::string IdentityOfFile(const std::string& path) {
  struct stat file {};
  if (stat(path.c_str(), &file) != 0) return path;  // to load it will fail too
  // The time of the last change is the one that nobody can set.
  return fmt::format("{} {} {} {}.{}", getpid(), file.st_dev, file.st_ino, file.st_ctim.tv_sec,
                     file.st_ctim.tv_nsec);
}

void ReportMissingModel() {
  Log().error("ModelManager::Reload failed: factory returned nullptr.");
}

void ThrowModelNotLoaded() {
  constexpr const char* kMessage = "ModelManager::Execute called before model is loaded.";
  Log().error(kMessage);
  throw std::runtime_error(kMessage);
}

}  // namespace talvo
