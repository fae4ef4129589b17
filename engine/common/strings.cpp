// Most of it is one line around the standard library.
#include "common/strings.h"

#include <algorithm>
#include <cctype>
#include <sstream>

namespace talvo {
namespace {

constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

char Lower(unsigned char letter) {
  return static_cast<char>(std::tolower(letter));
}

char Upper(unsigned char letter) {
  return static_cast<char>(std::toupper(letter));
}

}  // namespace

std::vector<std::string> Split(const std::string& text, char delimiter) {
  std::vector<std::string> pieces;
  std::istringstream stream(text);
  for (std::string piece; std::getline(stream, piece, delimiter);) pieces.push_back(piece);
  return pieces;
}

void RightTrim(std::string& text) {
  text.erase(text.find_last_not_of(kWhiteSpace) + 1);  // "not found" plus one is 0
}

void LeftTrim(std::string& text) {
  text.erase(0, text.find_first_not_of(kWhiteSpace));
}

void Trim(std::string& text) {
  RightTrim(text);
  LeftTrim(text);
}

void ToLower(std::string& text) {
  std::ranges::transform(text, text.begin(), Lower);
}

void ToUpper(std::string& text) {
  std::ranges::transform(text, text.begin(), Upper);
}

void ReplaceAll(std::string& text, std::string_view pattern, std::string_view replacement) {
  if (pattern.empty()) return;
  for (std::size_t at = 0; (at = text.find(pattern, at)) != std::string::npos; at += replacement.size()) {
    text.replace(at, pattern.size(), replacement);
  }
}

bool CompareCaseInsensitive(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, Lower, Lower);
}

}  // namespace talvo
