// Strict base64. Only what an encoder writes is read back: no blanks, no missing or stray padding, no
// stray bits in the last character. So every byte string has exactly one text.
#pragma once

#include <string>
#include <string_view>

#include "utils/expected.h"

namespace talvo_sdk::text {

// Standard alphabet, with padding.
std::string base64_encode(std::string_view bytes);

// The error says what is wrong and never quotes the text, which may be a secret.
Expected<std::string, std::string> base64_decode(std::string_view text);

// The alphabet with "-" and "_", without padding: the parts of a web token.
Expected<std::string, std::string> base64url_decode(std::string_view text);

}  // namespace talvo_sdk::text
