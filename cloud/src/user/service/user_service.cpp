// Each operation asks an account client and tells the host what came of it.
#include "user/service/user_service.h"

#include <algorithm>
#include <type_traits>
#include <utility>

#include "user/service/log.h"

namespace talvo_sdk::user {

using messaging::Messages;
using types::enums::ModelType;

UserService::UserService(tasks::Runtime& runtime, telemetry::Delivery& delivery,
                         types::enums::Environment environment, services::ServiceTable services,
                         Directories directories, std::shared_ptr<const system_info::SystemInfo> system_info,
                         messaging::Sender sender)
    : clock_(runtime.clock()),
      delivery_(delivery),
      directories_(std::move(directories)),
      system_info_(std::move(system_info)),
      sender_(std::move(sender)),
      older_client_(runtime, delivery, environment, services, directories_, system_info_, sender_),
      prelogin_(delivery, environment, directories_.config_dir, system_info_),
      producer_setup_{runtime, delivery, environment, directories_.config_dir, system_info_},
      client_(runtime, environment, std::move(services), system_info_, sender_, state_manager_,
              producer_setup_, {directories_.model_dir, directories_.dyn_models_dir}) {}

// ---- Before a login

UserService::Result UserService::installer_id_verify(const std::string& installer_id,
                                                     const std::stop_token& stop) {
  return tell<Messages::InstallerIdVerify>(verify_installer(installer_id, stop));
}

UserService::Result UserService::send_email_passcode(const std::string& email, const std::stop_token& stop) {
  close_idle_connections();
  return tell<Messages::EmailPasscode>(client_.send_email_passcode_inner(email, stop));
}

// ---- Logins

UserService::Result UserService::cached_activate_user(const std::stop_token& stop) {
  return activate(stop, [&](const auto& stop) { return log_in_from_cache(stop); });
}

UserService::Result UserService::auto_activate_user(bool force, const std::stop_token& stop) {
  return activate(stop, [&](const auto& stop) { return log_in_automatically(force, stop); });
}

UserService::Result UserService::activate_user(const std::string& group_id, const std::string& user_id,
                                               bool force, const std::stop_token& stop) {
  return activate(stop, [&](const auto& stop) { return log_in_by_key(group_id, user_id, force, stop); });
}

UserService::Result UserService::verify_email_passcode(const std::string& passcode, bool force,
                                                       const std::stop_token& stop) {
  return activate(stop, [&](const auto& stop) {
    return of_current(client_.verify_email_passcode_inner(passcode, force, stop));
  });
}

UserService::Result UserService::oauth2_authenticate(const types::structs::OAuth2Config& config,
                                                     const std::stop_token& stop) {
  return activate(
      stop, [&](const auto& stop) { return of_current(client_.oauth2_authenticate_inner(config, stop)); });
}

UserService::Activation UserService::activate_api_key(const std::string& api_key,
                                                      const std::stop_token& stop) {
  const SessionTurns::Turn turn(turns_, SessionTurns::Login, stop);
  return log_in(turn,
                [&](const auto& stop) { return of_current(client_.activate_api_key_inner(api_key, stop)); });
}

// The host is told within the turn, so it hears of a login before it hears of the next logout.
UserService::Result UserService::activate(const std::stop_token& stop, const Login& login) {
  const SessionTurns::Turn turn(turns_, SessionTurns::Login, stop);
  return tell<Messages::Activate>(log_in(turn, login));
}

UserService::Activation UserService::log_in(const SessionTurns::Turn& turn, const Login& login) {
  if (!turn) return stopped();
  if (active_ != PortalVersion::None) return fail(UserError::SessionExists);
  close_idle_connections();
  Attempt attempt = login(turn.stop_token());
  if (!attempt) return fail(attempt.error());
  set_active(attempt->generation);
  note_product(attempt->data.supported_model_types);
  return std::move(attempt->data);
}

// The exit event names the product of whoever logged in last.
void UserService::note_product(const std::vector<ModelType>& supported) {
  const auto has = [&](ModelType type) { return std::ranges::count(supported, type) > 0; };
  std::string product;
  if (has(ModelType::NoiseCancellation)) product = "NC";
  if (has(ModelType::AccentTranslation)) product = "AT";
  prelogin_.set_model_type(product);
  prelogin_.set_product_type(product);
}

// ---- Logout

UserService::Result UserService::deactivate_user(const UserError& reason, const std::stop_token& stop) {
  const SessionTurns::Turn turn(turns_, SessionTurns::Logout, stop);
  if (turn) return log_out(reason, stop);
  if (active_ == PortalVersion::None) return stopped();
  return tell<Messages::Deactivate>(Result(stopped()));
}

// ---- While a user is logged in

// What a login that failed has left in the current client is nobody's, not even an older user's.
template <typename Operation>
std::invoke_result_t<Operation> UserService::for_current_user(const Operation& operation) const {
  if (active_ != PortalVersion::Current) return not_authenticated();
  return operation();
}

UserService::Result UserService::update_endpoint_preferences(
    const types::structs::EndpointPreference& preference, const std::stop_token& stop) {
  if (active_ == PortalVersion::Older)
    return older_client_.update_endpoint_preferences_inner(preference, stop);
  return for_current_user([&]() -> Result {
    client_.update_endpoint_preferences(preference, stop);
    return {};
  });
}

UserService::Result UserService::submit_onboarding_form(const types::structs::OnboardingForm& form,
                                                        const std::stop_token& stop) {
  return tell<Messages::Onboarding>(
      for_current_user([&] { return client_.submit_onboarding_form_inner(form, stop); }));
}

Expected<std::string, UserError> UserService::get_access_token(const std::stop_token& stop) {
  return for_current_user([&] { return client_.get_access_token(stop); });
}

PortalVersion UserService::get_portal_version() {
  return active_;
}

Expected<std::vector<types::structs::EntitledModel>, UserError> UserService::get_entitled_models(
    const std::vector<std::string>& model_keys, const std::stop_token& stop) {
  return for_current_user([&] { return client_.get_entitled_models_inner(model_keys, stop); });
}

// ---- Messages

template <typename Message, typename Value>
UserService::Result UserService::tell(const Expected<Value, UserError>& outcome) const {
  Message message;
  if (!outcome) {
    static_cast<types::structs::SdkResult&>(message.data) = user_error_to_sdk_result(outcome.error());
  } else if constexpr (std::is_void_v<Value>) {
    message.data.success = true;
  } else {
    message.data = *outcome;
  }
  post(std::move(message));
  if (!outcome) return fail(outcome.error());
  return {};
}

void UserService::post(Messages message) const {
  if (!sender_.post(std::move(message))) log.error("Event channel closed");
}

}  // namespace talvo_sdk::user
