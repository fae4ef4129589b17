// Web tokens with real claims and a signature that means nothing.
#include "loopback/token.h"

#include <algorithm>

#include "utils/text/base64.h"

namespace loopback {
namespace {

std::string base64url(const std::string& bytes) {
  std::string text = talvo_sdk::text::base64_encode(bytes);
  std::erase(text, '=');
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  return text;
}

}  // namespace

std::string token(const nlohmann::json& claims) {
  return base64url(R"({"alg":"HS256","typ":"JWT"})") + "." + base64url(claims.dump()) + "." +
         base64url("signature");
}

std::string token_for(const std::string& subject, std::chrono::seconds lifetime) {
  const auto now = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
  return token({{"sub", subject}, {"iat", now}, {"exp", now + lifetime.count()}});
}

}  // namespace loopback
