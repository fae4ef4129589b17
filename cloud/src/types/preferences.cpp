// The fields of the preference records.
#include "types/preferences.h"

#include "utils/json/json.h"

namespace talvo_sdk::types::structs {

// Gives the json helpers the keys and values of the preference records. The camelCase keys belong
// to what is exchanged with the account services, the snake_case ones to debug texts. An enrolment
// is reached by two ways, as part of Preferences and as the new value of a changed preference.
void SpeakerEnrollmentConfig::fields(json::Fields& f) {
  f.defaulted("enabledAt", enabled_at);
  f.defaulted("speakerEmbedding", speaker_embedding).shown_as_length();  // a voice can be told by it
  f.defaulted("speakerEmbeddingModelVersion", speaker_embedding_model_version);
}

// CommonPreferences has no fields function, so its members are listed here; one added there stays
// out of the text until it gets a line.
void Preferences::fields(json::Fields& f) {
  f.debug_only("is_at_synthesis_enabled", is_at_synthesis_enabled);
  f.debug_only("is_inbound_at_synthesis_enabled", is_inbound_at_synthesis_enabled);
  f.debug_only("is_nc_synthesis_enabled", is_nc_synthesis_enabled);
  f.debug_only("is_inbound_nc_synthesis_enabled", is_inbound_nc_synthesis_enabled);
  f.debug_only("is_se_synthesis_enabled", is_se_synthesis_enabled);
  f.debug_only("is_inbound_se_synthesis_enabled", is_inbound_se_synthesis_enabled);
  f.debug_only("voice", voice);
  f.debug_only("last_active_tab", last_active_tab);
  f.debug_only("is_speaker_voice_personalized", is_speaker_voice_personalized);
  f.debug_only("app_guide_pending", app_guide_pending);
  f.debug_only("speaker_enrollment", speaker_enrollment);
}

void EndpointPreference::fields(json::Fields& f) {
  f.required("preferenceKey", preference_key);
  // Written without naming its type: -3 stays a number, an empty enrolment becomes null.
  f.required("newValue", new_value);
  f.required("reason", reason);
  f.required("updatedBy", updated_by);
}

void PreferencePayload::fields(json::Fields& f) {
  f.required("preferences", preferences);
}

}  // namespace talvo_sdk::types::structs
