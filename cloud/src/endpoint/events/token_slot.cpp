// The mutex is held only to copy or replace the text, so a request can always wait for it.
#include "endpoint/events/token_slot.h"

#include <utility>

namespace talvo_sdk::endpoint {

void TokenSlot::set(const auth_token::JwtToken& token) {
  replace(token.token);
}

Expected<void, std::string> TokenSlot::set_text(const std::string& text) {
  const auto token = auth_token::JwtToken::parse(text);
  replace(token ? text : "");
  if (!token && !text.empty()) return Unexpected<std::string>(token.error());
  return {};
}

std::string TokenSlot::text() const {
  const std::lock_guard lock(mutex_);
  return text_;
}

void TokenSlot::replace(std::string text) {
  const std::lock_guard lock(mutex_);
  text_ = std::move(text);
}

telemetry::HeaderProvider create_bearer_token_header_provider(std::shared_ptr<const TokenSlot> slot) {
  return [slot = std::move(slot)] {
    http::Headers headers{{"Content-Type", "application/json"}};
    const std::string token = slot->text();
    if (!token.empty()) headers.emplace_back("Authorization", "Bearer " + token);
    return headers;
  };
}

}  // namespace talvo_sdk::endpoint
