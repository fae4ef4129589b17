// Tags as they stand in a redacted text: "[NAME]".
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "text/pattern.h"

namespace talvo::nn {

std::string Bracketed(std::string_view name);
// Finds a tag; group 1 is its name.
const Pattern& TagPattern();
// The names of the tags in a text, from left to right.
std::vector<std::string> TagNames(std::string_view text, const Pattern& tag = TagPattern());

}  // namespace talvo::nn
