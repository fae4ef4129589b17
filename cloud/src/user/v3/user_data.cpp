// What the account service tells of the user and the group, and what is told to it: fetches and changes of
// preferences.
#include "user/v3/log.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"
#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {
namespace {

using types::enums::AuthenticationMechanism;
using types::structs::EndpointPreference;

// Passed to sound_period beside both frequencies that the service sends, so counters and call
// metrics share one figure of 60 seconds.
constexpr std::chrono::seconds kUsualReportInterval{60};

std::string_view text_of(VoiceTypeV3 voice) {
  return json::enum_name(static_cast<int>(voice), json_names(voice)).text;
}

}  // namespace

// The details have to come first: they may put another group into the credential, and the two
// fetches after them name the group in their paths. The first failure ends the chain, and what
// earlier steps have stored stays stored.
UserV3::Result UserV3::fetch_all_user_data(const std::stop_token& stop) {
  if (Result fetched = get_endpoint_details(stop); !fetched) return fetched;
  if (Result fetched = get_endpoint_preferences(stop); !fetched) return fetched;
  return get_entitlements(stop);
}

// The user may have been moved to another group, so the credential follows.
UserV3::Result UserV3::get_endpoint_details(const std::stop_token& stop) {
  auto reply = with_auth(stop, [&](const Authorization& auth) {
    log.info("get_endpoint_details for endpoint {}", auth.endpoint_id);
    return request<EndpointDetailsResponse>(
        {ApiEndpoint::EndpointDetails, {auth.endpoint_id}, auth.access_token}, stop);
  });
  if (!reply) return fail(reply.error());
  log.info("EndpointDetails response: {}", json::debug(*reply));

  // The mutex is taken only once the reply is here, so nobody waits for the network behind it. The
  // stop is checked under the same lock as the writes, which leaves no gap between the two.
  const std::lock_guard lock(ref_->mutex);
  if (stop.stop_requested()) return stopped();  // another user may have logged in
  EndpointDetails& details = reply->data;
  // Without a credential the ids have nowhere to go, but the details are still kept below.
  if (auto& credential = ref_->credential_store.value) {
    credential->user_id = details.user_id;
    credential->group_id = details.group_id;
    credential->account_id = details.account_id;
  }
  // On a failed save the credential in memory already has the new ids, while endpoint_details
  // still holds what it held before.
  if (const auto saved = ref_->credential_store.save(); !saved) {
    return fail({UserError::KeychainError, saved.error().text});
  }
  // Moved last, because details refers into the reply and the ids above are copied from it.
  ref_->endpoint_details = std::move(details);
  return {};
}

UserV3::Result UserV3::get_endpoint_preferences(const std::stop_token& stop) {
  auto reply = with_auth(stop, [&](const Authorization& auth) {
    log.info("get_endpoint_preferences for group {}, endpoint {}", auth.group_id, auth.endpoint_id);
    return request<EndpointPreferencesResponse>(
        {ApiEndpoint::EndpointPreferences, {auth.group_id, auth.endpoint_id}, auth.access_token}, stop);
  });
  if (!reply) return fail(reply.error());
  log.info("EndpointPreferences response: {}", json::debug(*reply));

  const std::lock_guard lock(ref_->mutex);
  if (stop.stop_requested()) return stopped();
  // Replaces the earlier preferences as a whole. report_voice reads the voice from here.
  ref_->endpoint_preferences = std::move(reply->data);
  return {};
}

UserV3::Result UserV3::get_entitlements(const std::stop_token& stop) {
  auto reply = with_auth(stop, [&](const Authorization& auth) {
    log.info("get_entitlements for group {}", auth.group_id);
    // The mechanism of the login picks the endpoint: an API key asks SdkEntitlements, any other
    // login asks Entitlements, both for the same group.
    const bool with_api_key = auth.mechanism == AuthenticationMechanism::ApiKey;
    return request<GroupEntitlementsResponse>(
        {with_api_key ? ApiEndpoint::SdkEntitlements : ApiEndpoint::Entitlements,
         {auth.group_id},
         auth.access_token},
        stop);
  });
  if (!reply) return fail(reply.error());
  log.info("Entitlements response: {}", json::debug(*reply));

  const GroupSettings& settings = reply->data.settings;
  // Both intervals are worked out before the reply's data is moved away below, since settings
  // refers into it.
  const auto counters = sound_period(settings.counters_frequency_in_seconds, kUsualReportInterval);
  const auto call_counters = sound_period(settings.call_counter_frequency_in_seconds, kUsualReportInterval);
  {
    // The block gives the mutex back before the state manager is called. After a stop neither the
    // entitlements nor the intervals change.
    const std::lock_guard lock(ref_->mutex);
    if (stop.stop_requested()) return stopped();
    ref_->entitlements = std::move(reply->data);
  }
  state_manager_.set_counter_interval(counters);
  log.info("Updated counter interval: {}s", counters.count());
  state_manager_.set_call_metrics_interval(call_counters);
  log.info("Updated call metrics interval: {}s", call_counters.count());
  return {};
}

// ---- Preferences

bool UserV3::report_voice(const std::stop_token& stop) {
  // Only the voice is copied under the lock, which is released before the request goes out.
  std::unique_lock lock(ref_->mutex);
  const auto& preferences = ref_->endpoint_preferences;
  // Before any preferences have been fetched this is Unknown, and that is reported like any other
  // voice.
  const VoiceTypeV3 voice = preferences ? preferences->voice : VoiceTypeV3::Unknown;
  lock.unlock();
  return send_preference({.preference_key = "voice",
                          .new_value = std::string(text_of(voice)),
                          .reason = "Toggle based on user's preference",
                          .updated_by = "User"},
                         stop);
}

// Notes the session before sending, because the reply may come when another one has begun. If 4
// was noted and the session is 5 by then, the move concerned the earlier one and is ignored.
void UserV3::update_endpoint_preferences(const EndpointPreference& preference, const std::stop_token& stop) {
  std::unique_lock lock(ref_->mutex);
  const std::uint64_t session = ref_->session;
  lock.unlock();
  if (send_preference(preference, stop)) return;
  lock.lock();
  // Compared and acted on under one lock, as in end_session, so the session can't change in
  // between.
  if (ref_->session == session) group_migrated();
}

// False when the user has moved to another group. Other failures are only logged.
bool UserV3::send_preference(const EndpointPreference& preference, const std::stop_token& stop) {
  const auto reply = with_auth(stop, [&](const Authorization& auth) {
    return request<UpdateEndpointPreferenceResponse>(
        {ApiEndpoint::EndpointPreferences, {auth.group_id, auth.endpoint_id}, auth.access_token},
        types::structs::PreferencePayload{{preference}}, stop);
  });
  if (reply) {
    log.info("Endpoint Preference Update response {}", json::debug(*reply));
    return true;
  }
  // The one failure that callers have to act on. After any other they get true, just as after a
  // success, and nothing is sent again from here.
  if (reply.error().kind == UserError::GroupMigrated) return false;
  log.error("Failed to update endpoint preferences {}", reply.error().text());
  return true;
}

// ---- The onboarding form

UserV3::Result UserV3::submit_onboarding_form_inner(const types::structs::OnboardingForm& form,
                                                    const std::stop_token& stop) {
  const auto reply = with_auth(stop, [&](const Authorization& auth) {
    return request<SubmitOnboardingFormResponse>(
        {.endpoint = ApiEndpoint::OnboardingForm, .access_token = auth.access_token}, form, stop);
  });
  if (!reply) return fail(reply.error());
  // A reply that arrives and parses may still say no. Its message then becomes the text of the
  // error.
  if (!reply->success) return fail({UserError::UnknownError, reply->message});
  return {};
}

}  // namespace talvo_sdk::user::v3
