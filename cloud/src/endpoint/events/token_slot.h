// The user's token on its way to the requests of a telemetry service. Each request takes the token of its own
// moment, so events that wait leave with the one that has come since.
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "telemetry/sender/request_hooks.h"
#include "utils/auth_token/auth_token.h"
#include "utils/expected.h"

namespace talvo_sdk::endpoint {

// Any thread may use it.
class TokenSlot {
 public:
  void set(const auth_token::JwtToken& token);
  // The empty text empties the slot. So does one that is no token, and the error tells why it isn't.
  Expected<void, std::string> set_text(const std::string& text);

  // Empty: none.
  std::string text() const;

 private:
  void replace(std::string text);

  mutable std::mutex mutex_;
  std::string text_;
};

telemetry::HeaderProvider create_bearer_token_header_provider(std::shared_ptr<const TokenSlot> slot);

}  // namespace talvo_sdk::endpoint
