// Changes of preferences. The host names them as the current service does; the older one has fewer, and other
// names for them.
#include "user/v2/log.h"
#include "user/v2/records/requests.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {
namespace {

using types::enums::ModelType;
using types::enums::ValueType;
using types::structs::EndpointPreference;

constexpr const char* kAccentSwitch = "isAtSynthEnabled";
constexpr const char* kNoiseSwitch = "isNcSynthEnabled";
constexpr const char* kVoice = "voice";

// Empty for a preference that the service doesn't have.
std::string preference_name(std::string_view key) {
  if (key == kVoice) return "AgentVoice";
  if (key == kAccentSwitch || key == kNoiseSwitch) return "IsSynthesisEnabled";
  if (key == "isInboundNcSynthEnabled") return "IsIncomingSynthesisEnabled";
  if (key == "speakerEnrollmentConfig") return "SpeakerEnrollment";
  return "";
}

// -1 stands for no voice that the service knows.
std::int32_t voice_number(const ValueType& voice) {
  if (const auto* number = std::get_if<std::int32_t>(&voice))
    return *number == 0 || *number == 1 ? *number : -1;
  const auto* const name = std::get_if<std::string>(&voice);
  if (name && *name == "masculine") return 1;
  return name && *name == "feminine" ? 0 : -1;
}

}  // namespace

UserV2::Result UserV2::update_endpoint_preferences_inner(const EndpointPreference& preference,
                                                         const std::stop_token& stop) {
  const auto auth = get_auth_info(stop);
  if (!auth) return fail(auth.error());
  const std::optional<UserV2Info> user = user_info();
  if (!user) return user_info_not_found();
  const std::string& key = preference.preference_key;
  const std::string name = preference_name(key);
  if (name.empty()) return fail({UserError::UnknownError, "Invalid preference key"});

  // The service's one switch is that of the agent's product. Noise cancellation in its place is noted here,
  // and the service hears only when that goes off too.
  if (key == kNoiseSwitch && user->model_type != ModelType::NoiseCancellation) {
    const bool* const is_enabled = std::get_if<bool>(&preference.new_value);
    if (is_enabled) set_fallback_nc_synthesis(*is_enabled);
    if (!is_enabled || *is_enabled) return {};
  }

  const AgentUpdatePreferencesRequest body{
      .login_id = auth->login_id,
      .preference_name = name,
      .new_value = key == kVoice ? voice_number(preference.new_value) : preference.new_value,
      .reason = preference.reason,
      .metadata = {preference.updated_by}};
  const auto reply = api_.request<bool>(auth->call(V2Endpoint::Preferences), stop, body);
  if (!reply) return fail(reply.error());
  log.info("update_endpoint_preferences response: {}", *reply);
  return {};
}

void UserV2::set_fallback_nc_synthesis(bool is_enabled) {
  {
    const std::lock_guard lock(ref_->mutex);
    if (ref_->user_info) ref_->user_info->is_fallback_nc_synthesis_enabled = is_enabled;
  }
  store_user_info("Failed to persist nc synth preference");
}

// After a login the service is told how the agent's switch stands, unless it isn't the agent's to set.
UserV2::Result UserV2::send_internal_update_preferences(const UserV2Info& user, const std::stop_token& stop) {
  const AppV2Config& config = user.agent_info.app_config;
  if (!config.is_synthesis_toggle_ability_enabled || config.auto_enable_talvo_on_launch) {
    log.info("Synthesis toggle ability is disabled or auto enable talvo on launch is enabled");
    return {};
  }
  const char* const key = user.model_type == ModelType::AccentTranslation ? kAccentSwitch : kNoiseSwitch;
  const bool is_enabled = user.agent_info.agent_preferences.is_synthesis_enabled;
  log.info("send_internal_update_preferences: {}: {}", key, is_enabled);
  return update_endpoint_preferences_inner({key, is_enabled, "Toggle based on user's preference", "User"},
                                           stop);
}

}  // namespace talvo_sdk::user::v2
