// Inverse text normalisation with the rules of a model file, or of a directory.
#pragma once

#include <memory>
#include <string>

#include "text/sparrowhawk_op.h"

namespace talvo::nn {

class MirvaneITN {
 public:
  // What the library's main file is called.
  static constexpr char kConfiguration[] = "sparrowhawk_configuration.ascii_proto";

  MirvaneITN();
  ~MirvaneITN();

  // Both throw when the rules can't be used.
  void LoadUnifiedModel(const std::string& path, const std::string& modelKey);
  void LoadConfig(const std::string& dir, const std::string& configName) {
    normalizer_.loadConfig(dir, configName);
  }
  // Texts pass unchanged again. Unpacked rules stay until the next load, or the object's end.
  void UnloadModel() { normalizer_ = {}; }

  std::string Process(const std::string& text) const { return normalizer_.normalize(text); }

 private:
  // The rules of a model file, unpacked for the library, which reads files.
  class Directory;

  std::unique_ptr<const Directory> directory_;
  SparrowhawkOp normalizer_;
};

namespace utils {

// Creates or replaces the file. Throws std::runtime_error unless all of the content arrived there.
void writeFile(const std::string& path, const std::string& content);

}  // namespace utils
}  // namespace talvo::nn
