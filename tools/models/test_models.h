// Where a test program finds its model files.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace talvo::test {

// A file that the script named in talvo_models() wrote for this program.
inline std::string TestModel(std::string_view name) {
  return std::filesystem::read_symlink("/proc/self/exe").string() + ".models/" + std::string(name);
}

// The folder of the models that every build packages: what a host would install.
inline std::string PackagedModels() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "models";
}

}  // namespace talvo::test
