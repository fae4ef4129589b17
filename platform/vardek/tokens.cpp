// Lines to tokens, tokens to text.
#include "vardek/tokens.h"

#include <algorithm>

namespace vardek {

Tokens::Tokens(std::string_view tokenizer_model) {
  while (!tokenizer_model.empty()) {
    std::string_view line = tokenizer_model.substr(0, tokenizer_model.find('\n'));
    // The last line may lack its newline: of "_he\nllo" the first turn removes 4 characters, the
    // second min(3 + 1, 3) = 3.
    tokenizer_model.remove_prefix(std::min(line.size() + 1, tokenizer_model.size()));
    const bool begins_word = line.starts_with('_');
    if (begins_word) line.remove_prefix(1);
    tokens_.push_back({std::string(line), begins_word});
  }
}

std::string Tokens::Text(const std::vector<int>& tokens) const {
  std::string text;
  bool new_word = false;
  for (const int token : tokens) {
    // The start of a word is carried over tokens without text: after "a", the tokens "_" and "b"
    // give "a b". The blank has no entry in tokens_, so callers leave it out.
    new_word |= tokens_[token].begins_word;
    if (tokens_[token].text.empty()) continue;
    if (new_word && !text.empty()) text += ' ';
    text += tokens_[token].text;
    new_word = false;
  }
  return text;
}

}  // namespace vardek
