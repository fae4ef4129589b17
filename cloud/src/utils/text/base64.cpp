// Strict base64. OpenSSL's decoder forgives blanks, misplaced padding and stray bits, so this one is our own.
#include "utils/text/base64.h"

#include <cstdint>

namespace talvo_sdk::text {
namespace {

// The position of a character is its 6-bit value, for writing and for reading. The other alphabet
// differs only at 62 and 63.
constexpr std::string_view kStandard = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrl = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

Expected<std::string, std::string> decode_unpadded(std::string_view text, std::string_view alphabet) {
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3 + 2);
  std::uint32_t bits = 0;
  unsigned waiting = 0;  // how many of the lowest bits are not written yet
  for (const char c : text) {
    const std::size_t value = alphabet.find(c);
    if (value == std::string_view::npos) return Unexpected<std::string>("invalid character in base64 text");
    // Older bits fall off the top of the 32, which is harmless: only the lowest `waiting` bits are
    // still needed.
    bits = bits << 6 | static_cast<std::uint32_t>(value);
    waiting += 6;
    if (waiting >= 8) {
      waiting -= 8;
      bytes += static_cast<char>(bits >> waiting);
    }
  }
  // A remainder of one character leaves 6 bits, too few for a byte. Two leave 4 bits and three
  // leave 2.
  if (waiting == 6) return Unexpected<std::string>("invalid length of base64 text");
  // "Zg" gives 25 << 6 | 32 = 1632: the byte 102, "f", and four zero bits. "Zh" gives 1633, whose
  // last bit is refused here.
  if ((bits & ((1U << waiting) - 1)) != 0)
    return Unexpected<std::string>("stray bits at the end of base64 text");
  return bytes;
}

}  // namespace

std::string base64_encode(std::string_view bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  std::uint32_t bits = 0;
  unsigned waiting = 0;
  for (const char byte : bytes) {
    // The cast keeps a byte from 0x80 up from being sign-extended over the bits before it.
    bits = bits << 8 | static_cast<unsigned char>(byte);
    for (waiting += 8; waiting >= 6;) {
      waiting -= 6;
      text += kStandard[bits >> waiting & 63];
    }
  }
  if (waiting > 0) text += kStandard[bits << (6 - waiting) & 63];
  while (text.size() % 4 != 0) text += '=';
  return text;
}

Expected<std::string, std::string> base64_decode(std::string_view text) {
  if (text.size() % 4 != 0) return Unexpected<std::string>("invalid length of base64 text");
  // A third "=" stays in the text and fails as an invalid character.
  for (int padding = 0; padding < 2 && text.ends_with('='); ++padding) text.remove_suffix(1);
  return decode_unpadded(text, kStandard);
}

Expected<std::string, std::string> base64url_decode(std::string_view text) {
  return decode_unpadded(text, kUrl);
}

}  // namespace talvo_sdk::text
