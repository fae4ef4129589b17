// Reading and asking the language model.
#include "vardek/language_model.h"

#include <charconv>
#include <fstream>
#include <stdexcept>
#include <system_error>

namespace vardek {
namespace {

// A natural logarithm like those in the file: e to the power of -14 is about 0.0000008.
constexpr double kUnknownWord = -14;

}  // namespace

LanguageModel::LanguageModel(const std::string& path) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    const std::size_t tab = line.find('\t');
    const char* const end = line.data() + line.size();
    double logarithm = 0;
    // A line without a tab keeps this error, and is refused below like one with a bad number.
    std::from_chars_result number{end, std::errc::invalid_argument};
    if (tab != std::string::npos) number = std::from_chars(line.data() + tab + 1, end, logarithm);
    // The number must reach the end of the line, so "-3.5" passes and "-3.5 " with a blank behind
    // it doesn't.
    if (number.ec != std::errc() || number.ptr != end)
      throw std::runtime_error("not a language model: " + path);
    // When a word comes twice, its last line counts.
    words_[line.substr(0, tab)] = logarithm;
  }
  // A file that couldn't be opened gives no line and no end-of-file mark, so it ends up here; an
  // empty one passes.
  if (!file.eof()) throw std::runtime_error("can't read the language model " + path);
}

double LanguageModel::operator()(const std::string& word) const {
  const auto found = words_.find(word);
  return found == words_.end() ? kUnknownWord : found->second;
}

}  // namespace vardek
