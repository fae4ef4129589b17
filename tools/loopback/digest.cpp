// See digest.h.
#include "loopback/digest.h"

#include <openssl/sha.h>

#include <array>

#include "utils/text/base64.h"

namespace loopback {

std::string digest_of(std::string_view content) {
  std::array<unsigned char, SHA256_DIGEST_LENGTH> digest{};
  SHA256(reinterpret_cast<const unsigned char*>(content.data()), content.size(), digest.data());
  return talvo_sdk::text::base64_encode(std::string(digest.begin(), digest.end()));
}

}  // namespace loopback
