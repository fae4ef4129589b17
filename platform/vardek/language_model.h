// How likely words are, whatever stands around them: a file with lines "word TAB natural logarithm".
#pragma once

#include <cstddef>
#include <string>
#include <unordered_map>

namespace vardek {

class LanguageModel {
 public:
  // Throws std::runtime_error when the file can't be read or holds anything else.
  explicit LanguageModel(const std::string& path);

  std::size_t size() const { return words_.size(); }
  // The word's logarithm; one that is not in the file gets a very small probability.
  double operator()(const std::string& word) const;

 private:
  std::unordered_map<std::string, double> words_;
};

}  // namespace vardek
