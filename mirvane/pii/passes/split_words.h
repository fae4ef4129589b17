// Digits that the network finds in the midst of a word, such as "tiger.12-85@gmail.com". Once they are a tag, no pattern
// finds the address or the password around it. So they get a tag of their own, which poses as digits for the passes that
// look for such words. When all passes are through, what is left of the word goes with it.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "pii/passes/entity.h"

namespace talvo::nn {

// Gives the numbers of the network their own tag where letters stand in the same word.
Entities MarkSplitWords(std::string_view text, Entities entities);
// What the pass makes of the text when it sees digits in place of these tags.
std::string WithWholeWords(std::string text, const std::function<std::string(std::string)>& pass);
// Hides the words around these tags, which become "[NUMBER]".
std::string HideSplitWords(std::string text);

}  // namespace talvo::nn
