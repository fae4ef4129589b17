// Stands in for the Sparrowhawk text normaliser, which we can't build here, with the calls that we make of
// it.
//
// It knows no grammars: it replaces phrases by a table, the file "classify/tokenize_and_classify.far" with
// one line "spoken TAB written" each. Everything else about its configuration is ignored.
#pragma once

#include <cstddef>
#include <string>
#include <unordered_map>
#include <vector>

namespace sparrowhawk {

class Normalizer {
 public:
  // The prefix goes in front of every file name. False when the configuration or the table is missing.
  bool Setup(const std::string& configuration, const std::string& prefix);

  // A sentence ends at ".", "?" or "!" before a blank.
  std::vector<std::string> SentenceSplitter(const std::string& text) const;

  // Replaces whole words, whatever their case; of several phrases that begin at a word the longest wins.
  // False when the sentence isn't UTF-8.
  bool Normalize(const std::string& sentence, std::string* normalized) const;

 private:
  std::unordered_map<std::u32string, std::string> written_;  // by the spoken phrase without its case
  std::size_t longest_ = 0;
};

}  // namespace sparrowhawk
