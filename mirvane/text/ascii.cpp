// ASCII only, whatever the locale.
#include "text/ascii.h"

#include <algorithm>

namespace talvo::nn {

// The copy made for the parameter is changed in place: 'Q' is 81 and becomes 81 + 97 - 65 = 113,
// 'q'.
std::string to_lower(std::string text) {
  std::ranges::transform(text, text.begin(),
                         [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; });
  return text;
}

std::string to_upper(std::string text) {
  std::ranges::transform(text, text.begin(),
                         [](char c) { return c >= 'a' && c <= 'z' ? char(c + 'A' - 'a') : c; });
  return text;
}

std::string trim(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
  // For an empty or blank text the search gives npos, and npos + 1 wraps round to 0, so the result
  // is empty.
  return std::string(text.substr(0, text.find_last_not_of(kWhiteSpace) + 1));
}

}  // namespace talvo::nn
