// The client's construction and its messages to the actor.
#include "user/v3/user_v3.h"

#include "user/v3/log.h"
#include "user/v3/user_v3_ref.h"

namespace talvo_sdk::user::v3 {
namespace {

using messaging::Messages;

}  // namespace

// Bases are initialised before members, so `system_info` is dereferenced and `event_sender` passed
// on before either is moved from; `system_info` must not be null. Members follow the order of the
// class, so `system_info_` is already set when `ref_` takes the user name from it.
UserV3::UserV3(tasks::Runtime& runtime, types::enums::Environment environment,
               services::ServiceTable services, std::shared_ptr<const system_info::SystemInfo> system_info,
               messaging::Sender event_sender, endpoint::StateManagerTrait& state_manager,
               const endpoint::ProducerSetup& producer_setup,
               model_service::ModelDirectories model_directories)
    : ApiClient(environment, std::move(services), *system_info),
      EventSender(event_sender, log),
      runtime_(runtime),
      system_info_(std::move(system_info)),
      state_manager_(state_manager),
      model_service_(runtime, std::move(model_directories), std::move(event_sender)),
      ref_(new UserV3Ref{.endpoint_telemetry = endpoint::EndpointTelemetryEvent(producer_setup),
                         .credential_store = credential_store(system_info_->user.user_name)}) {}

// Stands here because `ref_` can only delete a UserV3Ref where that type is complete, which the
// header leaves open.
UserV3::~UserV3() = default;

bool UserV3::is_activated() const {
  return ref_->is_activated;
}

void UserV3::set_is_activated(bool value) {
  ref_->is_activated = value;
}

// ---- Messages

void UserV3::notify_portal_auth() const {
  // The mutex isn't recursive, so a caller must have released it.
  const std::lock_guard lock(ref_->mutex);  // while posting too, so that the newest news is the last
  Messages::PortalAuthUpdate update;
  // Without a credential the update is still posted, with `auth` left as it was constructed.
  if (const auto& credential = ref_->credential_store.value) {
    update.auth = {credential->group_id, credential->user_id, credential->access_token.text()};
  }
  (void)send_event(std::move(update));
}

// Clears nothing itself: the user stays until the actor acts on the message. If sending fails,
// that is only logged.
void UserV3::group_migrated() const {
  log.warn("User's group has changed, initiating deactivation");
  if (const Result sent = send_event(Messages::ShouldDeactivate{UserError::GroupMigrated}); !sent) {
    log.error("Failed to send ShouldDeactivate (GroupMigrated) event: {}", sent.error().text());
  }
}

}  // namespace talvo_sdk::user::v3
