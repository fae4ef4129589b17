// How an account client tells the actor of its session.
#pragma once

#include <string_view>

#include "messaging/queue.h"
#include "types/user_error.h"
#include "utils/log/log.h"

namespace talvo_sdk::user {

class EventSender {
 public:
  // A message that nobody hears is noted in the client's log.
  EventSender(messaging::Sender sender, const logging::Logger& log) : sender_(std::move(sender)), log_(log) {}

  Expected<void, UserError> send_event(messaging::Messages message) const;

  // Asks the actor for a logout. The log knows the reason by that name. Besides the host, only these may end
  // a session:
  //   - a heartbeat, when the service answers that the session is over or the user disabled;
  //   - the renewal of a token, when the refresh token has run out, or it or the API key is refused;
  //   - whoever learns from the service that the user has moved to another group.
  // An outage never does, nor does an access token that the service finds expired: it can be renewed.
  void request_deactivation(const UserError& reason, std::string_view name) const;

 private:
  const messaging::Sender sender_;
  const logging::Logger& log_;
};

// Tells the host that the user is logged out, and why.
messaging::Messages::Deactivate deactivation_for(const UserError& reason);

}  // namespace talvo_sdk::user
