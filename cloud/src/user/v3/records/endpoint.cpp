// The fields of the endpoint's records, and what the host is told of the user's preferences.
#include "user/v3/records/endpoint.h"

#include "utils/json/json.h"

namespace talvo_sdk::user::v3 {

// The text is the key in the JSON and the second argument the member bound to it. A member can be
// renamed freely, while a changed key no longer matches what the service sends.
void EndpointDetailsMetadata::fields(json::Fields& f) {
  f.defaulted("onboardingPending", onboarding_pending);
}

void EndpointDetails::fields(json::Fields& f) {
  f.required("firstName", first_name);
  f.required("lastName", last_name);
  f.required("email", email).shown_as("***");  // log files leave the machine with feedback
  f.required("userId", user_id);
  f.required("groupId", group_id);
  f.required("accountId", account_id);
  f.required("status", status);
  f.required("lastUpdatedAt", last_updated_at);
  f.optional("metadata", metadata);
}

// The outer level of the answer; the record itself lies under "data" and has its own list of
// fields.
void EndpointDetailsResponse::fields(json::Fields& f) {
  f.required("success", success);
  f.required("statusCode", status_code);
  f.required("data", data);
}

// The parameter has no name because only its type matters: it selects this overload for the enum.
json::EnumNames json_names(VoiceTypeV3) {
  using enum VoiceTypeV3;
  // Static, so that the array still exists after the function has returned a value made from it.
  static constexpr json::EnumName names[] = {{Feminine, "Feminine", "feminine"},
                                             {Masculine, "Masculine", "masculine"},
                                             {Unknown, "Unknown", "unknown"}};
  return names;
}

// Accepts what the general reader is not asked to handle: null and "" both become Unknown. A
// filled text or a value of another kind goes on to the general reader.
void read_json(const json::Value& in, VoiceTypeV3& voice) {
  // The kind is checked before text() is called, so a number or an object is never asked for its
  // text.
  const bool empty = in.is_null() || (in.kind() == json::Kind::Text && in.text().empty());
  if (empty) {
    voice = VoiceTypeV3::Unknown;
  } else {
    // Namespace and template argument are both written out on purpose. A plain read_json(in,
    // voice) would choose this very function again and never end.
    json::read_json<VoiceTypeV3>(in, voice);
  }
}

void EndpointPreferences::fields(json::Fields& f) {
  f.required("endpointId", endpoint_id);
  f.required("groupId", group_id);
  f.required("accountId", account_id);
  f.optional("speakerEnrollmentConfig", speaker_enrollment_config);
  f.required("isAtSynthEnabled", is_at_synth_enabled);
  // Declared as defaulted although its outbound counterpart is required; the same holds for the Lt
  // pair below.
  f.defaulted("isInboundAtSynthEnabled", is_inbound_at_synth_enabled);
  f.required("isNcSynthEnabled", is_nc_synth_enabled);
  f.required("isInboundNcSynthEnabled", is_inbound_nc_synth_enabled);
  f.required("isSeSynthEnabled", is_se_synth_enabled);
  f.required("isInboundSeSynthEnabled", is_inbound_se_synth_enabled);
  f.required("isLtSynthEnabled", is_lt_synth_enabled);
  f.defaulted("isInboundLtSynthEnabled", is_inbound_lt_synth_enabled);
  f.defaulted("voice", voice);
  f.required("lastActiveTab", last_active_tab);
  f.required("appGuidePending", app_guide_pending);
}

// Passes on only part of the record: the ids and the two Lt switches do not appear in the result.
// The voice is converted by its number, so VoiceTypeV3 and VoiceType must give equal numbers to
// equal voices. Reordering one of them would still compile and change the meaning.
types::structs::Preferences EndpointPreferences::to_preferences() const {
  // The voice counts as personalized only if there is a configuration and its embedding is not
  // empty. The presence test has to come first, because the embedding is read through the
  // optional.
  const auto& enrollment = speaker_enrollment_config;
  return {{
              .is_at_synthesis_enabled = is_at_synth_enabled,
              .is_inbound_at_synthesis_enabled = is_inbound_at_synth_enabled,
              .is_nc_synthesis_enabled = is_nc_synth_enabled,
              .is_inbound_nc_synthesis_enabled = is_inbound_nc_synth_enabled,
              .is_se_synthesis_enabled = is_se_synth_enabled,
              .is_inbound_se_synthesis_enabled = is_inbound_se_synth_enabled,
              .voice = static_cast<types::enums::VoiceType>(voice),
              .last_active_tab = last_active_tab,
              .is_speaker_voice_personalized = enrollment && !enrollment->speaker_embedding.empty(),
              .app_guide_pending = app_guide_pending,
          },
          enrollment};
}

void UpdateEndpointPreferenceResponse::fields(json::Fields& f) {
  f.required("success", success);
  f.required("message", message);
  f.required("statusCode", status_code);
}

// Holds stamps in place of the records themselves. The last one can be compared with
// "lastUpdatedAt" of EndpointDetails, so the two members must stay comparable in type.
void HeartbeatResponseData::fields(json::Fields& f) {
  f.required("groupFeaturesLastUpdatedAt", group_features_last_updated_at);
  f.required("groupSettingsLastUpdatedAt", group_settings_last_updated_at);
  f.required("endpointDetailsLastUpdatedAt", endpoint_details_last_updated_at);
}

}  // namespace talvo_sdk::user::v3
