// The messages that both clients post.
#include "user/client/event_sender.h"

#include "utils/json/json.h"

namespace talvo_sdk::user {

using messaging::Messages;

Expected<void, UserError> EventSender::send_event(Messages message) const {
  if (sender_.post(std::move(message))) return {};
  log_.error("Failed to send event: channel closed");
  return fail({UserError::UnknownError, "Event channel closed"});
}

void EventSender::request_deactivation(const UserError& reason) const {
  log_.error("Activation expired, initiating deactivation");
  if (const auto sent = send_event(Messages::ShouldDeactivate{reason}); !sent) {
    log_.error("Sending ShouldDeactivate({}) event failed with {}",
               json::debug(user_error_to_sdk_result(reason).error_type), sent.error().text());
  }
}

Messages::Deactivate deactivation_for(const UserError& reason) {
  types::structs::DeactivationEventData outcome{user_error_to_sdk_result(reason)};
  outcome.success = true;
  return {std::move(outcome)};
}

}  // namespace talvo_sdk::user
