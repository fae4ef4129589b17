// The client's construction, and the user's record in memory and in the database.
#include "user/v2/user_v2.h"

#include "telemetry/service/setup.h"
#include "user/v2/log.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {

// Builds the client and keeps the agent's record in memory and in the database. The initialisers
// run in the order of the members: system_info_ is filled first, because the API client, the
// telemetry and the credential store read it afterwards. What changes later lives behind ref_,
// where the activation flag is atomic and the record is copied under the mutex.
UserV2::UserV2(tasks::Runtime& runtime, telemetry::Delivery& delivery, types::enums::Environment environment,
               const services::ServiceTable& services, const Directories& directories,
               std::shared_ptr<const system_info::SystemInfo> system_info,
               const messaging::Sender& event_sender)
    : EventSender(event_sender, log),
      runtime_(runtime),
      environment_(environment),
      system_info_(std::move(system_info)),
      api_(environment, services, *system_info_),
      telemetry_(telemetry::wrap_telemetry_service(delivery, system_info_)),
      model_service_(runtime, {directories.model_dir, directories.dyn_models_dir}, event_sender),
      ref_(new UserV2Ref{.record_store = {directories.config_dir, "v2_user_info", delivery.storing_token()},
                         .credential_store = credential_store(system_info_->user.user_name)}) {
  telemetry_->set_config_directory(directories.config_dir);
}

// Defined here because the unique_ptr needs the complete UserV2Ref to delete it, and the header
// only declares that type.
UserV2::~UserV2() = default;

bool UserV2::is_activated() const {
  return ref_->is_activated;
}

void UserV2::set_is_activated(bool value) {
  ref_->is_activated = value;
}

std::optional<UserV2Info> UserV2::user_info() const {
  const std::lock_guard lock(ref_->mutex);
  return ref_->user_info;
}

void UserV2::save_user_info() {
  // The selection is fetched before the store mutex is taken.
  store_user_info("Failed to save agent info", model_service_.get_selected_models());
}

// Only a cached login needs the stored record, so a failure is no more than logged, with that text.
void UserV2::store_user_info(std::string_view failure, std::vector<types::structs::ModelInfo> selected) {
  // Held from the copy to the write. Otherwise, of two savers, the one with the older copy could
  // write last.
  const std::lock_guard lock(ref_->store_mutex);
  std::optional<UserV2Info> record = user_info();
  if (!record) return log.info("No user info to save");
  // The selection goes into the copy only; the record in memory stays as it is.
  record->selected_models = std::move(selected);
  if (const auto saved = ref_->record_store.save(*record); !saved) {
    log.error("{}: {}", failure, saved.error().text);
  }
}

}  // namespace talvo_sdk::user::v2
