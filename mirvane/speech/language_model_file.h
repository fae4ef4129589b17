// The language model of a model file as a file of its own, for the decoder library, which reads it by path.
// Only we can read it, and it is removed with the object.
#pragma once

#include <string>

namespace talvo::nn {

class LanguageModelFile {
 public:
  // Throws std::runtime_error unless all of the content could be written.
  LanguageModelFile(const std::string& model_key, const std::string& content);
  ~LanguageModelFile();
  LanguageModelFile(const LanguageModelFile&) = delete;
  LanguageModelFile& operator=(const LanguageModelFile&) = delete;

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

}  // namespace talvo::nn
