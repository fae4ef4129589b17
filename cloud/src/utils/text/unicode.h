// What texts need beyond ASCII, by the rules of Unicode and of no particular language. Bytes that are not
// UTF-8 never fail: they become U+FFFD.
#pragma once

#include <string>
#include <string_view>

namespace talvo_sdk::text {

// The text with U+FFFD in place of each sequence that is not UTF-8. A text that comes back unchanged was
// valid.
std::string to_valid_utf8(std::string_view bytes);

// Without the white space at both ends; no-break and ideographic spaces are white space too.
std::string trim(std::string_view text);

// Full mappings: a text may grow, "ß" becomes "SS".
std::string to_upper(std::string_view text);
std::string to_lower(std::string_view text);

}  // namespace talvo_sdk::text
