// Base64 text, as the engine exchanges it with the cloud half and the conversion servers.
//
//   base64_encode("foo");   // "Zm9v"
//   base64_decode("Zm9v");  // "foo"
//
// The decoder is tolerant, because texts of many writers reach it: it takes both alphabets, even mixed, and
// padding with "=", with "." or none at all.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace talvo {

// With `url` the alphabet is the one for URLs and file names, padded with "." in place of "=".
std::string base64_encode(std::string_view bytes, bool url = false);
std::string base64_encode(const unsigned char* data, std::size_t length, bool url = false);

// In lines of 64 and of 76 characters, with a line feed between them.
std::string base64_encode_pem(std::string_view bytes);
std::string base64_encode_mime(std::string_view bytes);

// Throws std::runtime_error for a character that doesn't belong there, and std::out_of_range for a text that
// ends after the first character of a group.
std::string base64_decode(std::string_view text, bool remove_linebreaks = false);

// The bytes as numbers in the machine's own form; T is float. Also throws std::runtime_error when the last
// number isn't complete.
template <typename T>
std::vector<T> base64_decode_toVector(std::string_view text);

}  // namespace talvo
