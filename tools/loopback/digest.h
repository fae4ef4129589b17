// The digest of a model file as the account services name it.
#pragma once

#include <string>
#include <string_view>

namespace loopback {

// SHA-256, in base64.
std::string digest_of(std::string_view content);

}  // namespace loopback
