// Random bytes from the kernel in the form of a UUID.
#include "utils/text/uuid.h"

#include <fmt/format.h>
#include <unistd.h>

namespace talvo_sdk::text {

std::string new_uuid_bytes() {
  std::string bytes(16, '\0');
  (void)getentropy(bytes.data(), bytes.size());            // can't fail for so few
  bytes[6] = static_cast<char>((bytes[6] & 0x0f) | 0x40);  // version 4
  bytes[8] = static_cast<char>((bytes[8] & 0x3f) | 0x80);  // the variant of RFC 4122
  return bytes;
}

std::string new_uuid() {
  std::string text;
  for (const char byte : new_uuid_bytes()) {
    if (text.size() == 8 || text.size() == 13 || text.size() == 18 || text.size() == 23) text += '-';
    text += fmt::format("{:02x}", static_cast<unsigned char>(byte));
  }
  return text;
}

}  // namespace talvo_sdk::text
