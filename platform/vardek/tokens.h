// The classes of a speech network and the text that they stand for.
//
// The tokenizer model has one token per line, with "_" in front of those that begin a word. Each is the class
// with the number of its line. One more class, the blank, stands for no text.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vardek {

struct Token {
  std::string text;
  bool begins_word;
};

class Tokens {
 public:
  explicit Tokens(std::string_view tokenizer_model);

  int size() const { return static_cast<int>(tokens_.size()); }
  int blank() const { return size(); }
  const Token& operator[](int token) const { return tokens_[token]; }
  // The words with one blank between them.
  std::string Text(const std::vector<int>& tokens) const;

 private:
  std::vector<Token> tokens_;
};

}  // namespace vardek
