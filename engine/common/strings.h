// Small operations on texts. Letters are changed byte by byte, as the C library does it: ASCII only, unless
// the host has set a locale.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace talvo {

// "a..b." at '.' is "a", "", "b": an empty piece at the end doesn't count.
std::vector<std::string> Split(const std::string& text, char delimiter);

// These change the text in place. White space is the blank and the bytes 9 to 13.
void RightTrim(std::string& text);
void LeftTrim(std::string& text);
void Trim(std::string& text);
void ToLower(std::string& text);
void ToUpper(std::string& text);
// From left to right; what was put in is not searched again. An empty pattern changes nothing.
void ReplaceAll(std::string& text, std::string_view pattern, std::string_view replacement);

bool CompareCaseInsensitive(std::string_view a, std::string_view b);

}  // namespace talvo
