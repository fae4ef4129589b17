// What the host is told of a login, and the endpoint's state that follows from it.
#include "user/v3/log.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::ModelType;
using types::structs::ActivationEventData;
using types::structs::HeartbeatEventData;

// Turns the stored entitlements, endpoint details and preferences into the data that the host
// gets, and brings the endpoint's local state in line with the session. build_heartbeat_event_data
// makes the part that heartbeat and activation data share, and get_activation_data adds the
// machine, the preferences and the requested synthesis states. configure_state_after_activation
// passes the identity and token on, restarts the workers and then reports the login.
std::vector<ModelType> model_types(const GroupFeatures& features) {
  std::vector<ModelType> types;
  if (features.accent_translation) types.push_back(ModelType::AccentTranslation);
  if (features.noise_cancellation) types.push_back(ModelType::NoiseCancellation);
  if (features.speech_enhancement) types.push_back(ModelType::SpeechEnhancement);
  if (features.language_translation) types.push_back(ModelType::LanguageTranslation);
  return types;
}

// Speech intelligence listens to the sound of the other products, but not to that of translation.
bool has_speech_intelligence(const GroupFeatures& features) {
  // With speech_intelligence and language_translation alone this is false; adding
  // noise_cancellation makes it true.
  return features.speech_intelligence &&
         (features.accent_translation || features.noise_cancellation || features.speech_enhancement);
}

// Logs and returns the same text, so "endpoint details" gives "No endpoint details available" in
// both places.
Unexpected<UserError> not_available(std::string_view what) {
  std::string text = fmt::format("No {} available", what);
  log.text(logging::Level::Error, text);
  return fail({UserError::UnknownError, std::move(text)});
}

}  // namespace

Expected<HeartbeatEventData, UserError> UserV3::build_heartbeat_event_data() const {
  const std::lock_guard lock(ref_->mutex);
  // Both parts are checked before either is dereferenced. If both are missing, the error names the
  // entitlements.
  if (!ref_->entitlements) return not_available("group entitlements");
  if (!ref_->endpoint_details) return not_available("endpoint details");
  // These references point into the guarded state and hold only under the lock; what is returned
  // must not refer to it.
  const EndpointDetails& details = *ref_->endpoint_details;
  const GroupEntitlementsData& entitlements = *ref_->entitlements;

  HeartbeatEventData data{
      .user = {details.user_id, details.first_name, details.last_name, details.metadata.onboarding_pending},
      .group = {entitlements.group_id, entitlements.group_name},
      .supported_model_types = model_types(entitlements.features),
      .sdk_features = {entitlements.features.sdk_features},
      .settings = entitlements.settings.to_settings(),
  };
  // Set after the conversion, so it replaces whatever to_settings gave for this field.
  data.settings.is_speech_intelligence_enabled = has_speech_intelligence(entitlements.features);
  return data;
}

UserV3::Activation UserV3::get_activation_data() const {
  // This call takes the mutex itself and has released it on return, so it has to come before the
  // lock below. The preferences are read under that second lock and may be newer than the
  // session's data.
  auto session = build_heartbeat_event_data();
  if (!session) return fail(session.error());
  const std::lock_guard lock(ref_->mutex);
  if (!ref_->endpoint_preferences) return not_available("endpoint preferences");

  ActivationEventData data{{.success = true}};
  data.machine_name = system_info_->machine.name;
  data.device_ready = true;
  data.user = std::move(session->user);
  data.group = std::move(session->group);
  data.supported_model_types = std::move(session->supported_model_types);
  data.sdk_features = std::move(session->sdk_features);
  data.settings = std::move(session->settings);
  // A login starts with both directions requested, whatever the converted settings say; heartbeat
  // data keeps the converted values.
  data.settings.outbound_requested_synthesis_state = true;
  data.settings.inbound_requested_synthesis_state = true;
  data.preferences = ref_->endpoint_preferences->to_preferences();
  return data;
}

// A heartbeat does this too. Each step looks at the token, so that one which has been stopped can't log the
// endpoint in again.
void UserV3::configure_state_after_activation(const types::structs::UserInfo& user,
                                              const types::structs::GroupInfo& group,
                                              const types::structs::Settings& settings,
                                              const std::stop_token& stop) {
  // A failure doesn't end the method: the identity is then set with an empty token and the later
  // steps still run.
  const Result valid = ensure_valid_token(stop);
  if (stop.stop_requested()) return;
  {
    const std::lock_guard no_renewal(ref_->refresh_lock);  // whose newer token this one would replace
    // The token is read again under the lock, since another thread may have renewed it after the
    // check above.
    const auto token = valid.and_then([this] { return current_access_token(); });
    if (!token) log.error("Failed to get access token for state config: {}", token.error().text());
    const endpoint::GroupSettings identity{
        .endpoint = {user.id, user.first_name + " " + user.last_name},
        .group = {group.id, group.name},
        .app = {"v1", system_info_->app_version.to_string()},
        .group_timezone = settings.time_zone,
        .bearer_token = token.value_or(""),
    };
    state_manager_.set_group_settings(identity);
    ref_->endpoint_telemetry.set_group_settings(identity);
  }
  if (stop.stop_requested()) return;
  // The workers restart only after both receivers have the new identity.
  state_manager_.restart_background_workers();
  ref_->endpoint_telemetry.restart_background_worker();
  if (stop.stop_requested()) return;
  // A failure here is only logged, and the portal is still notified unless a stop has come.
  const auto updated = state_manager_.update_state(endpoint::LoggedInStatusChanged{true});
  if (!updated) log.error("Failed to update logged-in state: {}", updated.error().text());
  if (stop.stop_requested()) return;
  notify_portal_auth();
}

}  // namespace talvo_sdk::user::v3
