// Speaks the language of the small models in spoken_words.py, in which each word is a loudness:
//
//   const std::vector<float> sound = test::Speech("my name is john");  // 100 ms for each word
//
// A turn ends with the call, or after a Pause(). Only "hello" is quiet enough to keep its loudness when the
// sample rate is converted.
#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace talvo::test {

// The same as in spoken_words.py.
inline constexpr std::string_view kWords[] = {
    "hello", "my",    "name",   "is",   "john", "juliet", "smith",  "boom", "goodbye",
    "thank", "you",   "please", "yes",  "no",   "and",    "number", "zero", "one",
    "two",   "three", "four",   "five", "six",  "seven",  "eight",  "nine"};

// Mono. Throws for a word that the models don't know.
inline std::vector<float> Speech(const std::string& text, std::size_t rate = 16000) {
  constexpr int kFirstWord = 2;
  std::vector<float> sound;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    const auto* const found = std::ranges::find(kWords, word);
    if (found == std::end(kWords)) throw std::invalid_argument("No such word: " + word);
    sound.insert(sound.end(), rate * 8 / 100, static_cast<float>(kFirstWord + (found - kWords)) / 100);
    sound.insert(sound.end(), rate * 2 / 100, 0.0F);  // keeps a repeated word apart
  }
  return sound;
}

// The silence after which a turn is over.
inline std::vector<float> Pause(std::size_t rate = 16000) {
  return std::vector<float>(rate * 12 / 10);
}

}  // namespace talvo::test
