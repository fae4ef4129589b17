// How an account client tells the actor of its session.
#pragma once

#include "messaging/queue.h"
#include "types/user_error.h"
#include "utils/log/log.h"

namespace talvo_sdk::user {

class EventSender {
 public:
  // A message that nobody hears is noted in the client's log.
  EventSender(messaging::Sender sender, const logging::Logger& log) : sender_(std::move(sender)), log_(log) {}

  Expected<void, UserError> send_event(messaging::Messages message) const;

  // Asks the actor for a logout, and gives the host this reason.
  void request_deactivation(const UserError& reason) const;

 private:
  const messaging::Sender sender_;
  const logging::Logger& log_;
};

// Tells the host that the user is logged out, and why.
messaging::Messages::Deactivate deactivation_for(const UserError& reason);

}  // namespace talvo_sdk::user
