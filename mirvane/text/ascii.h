// Letters, digits and white space of ASCII text. Other bytes, those of UTF-8 among them, are left alone.
#pragma once

#include <string>
#include <string_view>

namespace talvo::nn {

inline constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

constexpr bool is_space(char c) {
  return kWhiteSpace.find(c) != std::string_view::npos;
}
constexpr bool is_digit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool is_letter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

std::string to_lower(std::string text);
std::string to_upper(std::string text);
// The text without the white space around it.
std::string trim(std::string_view text);

}  // namespace talvo::nn
