/* The Talvo SDK for C programs: changes a voice while it is spoken, and keeps the user's session with the
   cloud.

     talvo_init_params params = talvo_init_params_default();
     params.storage_dir = "/var/lib/softphone/talvo";
     params.models_dir = "/usr/share/softphone/models";
     talvo_sdk* sdk;
     int status = talvo_sdk_create(&params, &sdk);
     if (status != TALVO_OK) return fail(talvo_status_message(status));

     talvo_sdk_result* login;
     status = talvo_sdk_activate_api_key(sdk, key, &login);
     if (status == TALVO_OK && !login->success) puts(login->message);
     talvo_sdk_result_free(login);

   Results. Every function returns a status, and writes its result through its last argument. Unless the
   status is TALVO_OK, that result is null, or an empty frame. Whether a login went well is told by the
   result, not by the status.

   Ownership. What a function gives you is yours until you hand it to the function named ..._free or
   ..._destroy after its type; all that it points to goes with it. What a callback is given belongs to the SDK
   and goes when the callback returns. What you hand over stays yours, and may go when the call returns.

   Texts are UTF-8. Those in your records may be null, which stands for the default; those that you are given
   are null only where it says so. A pointer to a single value is null when there is no such value.

   Threads. Any thread may call any function at any time, also inside a callback, and a handle that was
   destroyed is refused as an invalid argument. Functions named ..._async return at once and answer through a
   callback; their other form waits for the same answer. Inside the callbacks of talvo_sdk_events there is
   nobody to wait for: there the waiting forms fail at once, but for talvo_sdk_activate_api_key,
   talvo_sdk_get_model_versions and talvo_sdk_start_speaker_enrollment. */
#ifndef TALVO_TALVO_H
#define TALVO_TALVO_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#define TALVO_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Status numbers ---------------------------------------------------------------------------------- */

enum {
  TALVO_OK = 0,
  TALVO_INVALID_ARGUMENT = 1,
  TALVO_NOT_ACTIVATED = 2, /* no user is logged in */
  TALVO_NOT_ENTITLED = 3,  /* the user's group doesn't have the model */
  TALVO_OUT_OF_MEMORY = 4,
  TALVO_INTERNAL_ERROR = 5 /* the SDK's log says more; before there is one, standard error */
};

/* The text is never freed. */
TALVO_API const char* talvo_status_message(int status);

/* ---- Values ------------------------------------------------------------------------------------------ */

/* Which of the vendor's services the SDK talks to. */
typedef int32_t talvo_environment_type;
enum {
  TALVO_ENVIRONMENT_DEV = 0,
  TALVO_ENVIRONMENT_STAGING = 1,
  TALVO_ENVIRONMENT_UAT = 2,
  TALVO_ENVIRONMENT_PROD = 3
};

/* A product, and the kind of model that it runs on. */
typedef int32_t talvo_model_type;
enum {
  TALVO_MODEL_NOISE_CANCELLATION = 0,
  TALVO_MODEL_ACCENT_TRANSLATION = 1,
  TALVO_MODEL_SPEECH_ENHANCEMENT = 2,
  TALVO_MODEL_LANGUAGE_TRANSLATION = 3,
  TALVO_MODEL_STT = 4, /* speech to text */
  TALVO_MODEL_PII = 5, /* finds personal data in transcripts */
  TALVO_MODEL_EOC = 6, /* recognises the end of a call */
  TALVO_MODEL_UNKNOWN = 7
};

/* A direction of the call. */
typedef int32_t talvo_device_type;
enum {
  TALVO_DEVICE_MICROPHONE = 0, /* the agent's voice, going out */
  TALVO_DEVICE_SPEAKER = 1     /* the other side's voice, coming in */
};

/* The connection to the servers that convert the sound, where that isn't done on this machine. */
typedef int32_t talvo_pipeline_state;
enum {
  TALVO_PIPELINE_UNKNOWN = 0,
  TALVO_PIPELINE_TRYING = 1,     /* connecting */
  TALVO_PIPELINE_RUNNING = 2,    /* connected and converting */
  TALVO_PIPELINE_NOT_RUNNING = 3 /* refused or disconnected */
};

typedef int32_t talvo_transcript_type;
enum {
  TALVO_TRANSCRIPT_TRANSLATION = 0,  /* what was said, in the other language */
  TALVO_TRANSCRIPT_TRANSCRIPTION = 1 /* what was said */
};

/* Why an operation failed. */
typedef int32_t talvo_sdk_error_type;
enum {
  TALVO_ERROR_NO_CREDENTIALS = 0,
  TALVO_ERROR_USER_DISABLED = 1,
  TALVO_ERROR_UNAUTHORIZED = 2,
  TALVO_ERROR_USER_NOT_FOUND = 3,
  TALVO_ERROR_SESSION_EXISTS = 4,
  TALVO_ERROR_SESSION_EXPIRED = 5,
  TALVO_ERROR_TOKEN_EXPIRED = 6,
  TALVO_ERROR_INVALID_GRANT = 7,
  TALVO_ERROR_AUTHENTICATION_FAILED = 8,
  TALVO_ERROR_BAD_REQUEST = 9,
  TALVO_ERROR_AUTHENTICATION_MECHANISM_MISMATCH = 10,
  TALVO_ERROR_DOMAIN_BLACKLISTED = 11,
  TALVO_ERROR_INVALID_EMAIL = 12,
  TALVO_ERROR_EMPTY_PASSCODE = 13,
  TALVO_ERROR_INVALID_PASSCODE = 14,
  TALVO_ERROR_MAX_RETRIES_EXCEEDED = 15,
  TALVO_ERROR_PORTAL_USER_EXISTS = 16,
  TALVO_ERROR_USER_CREATION_FAILED = 17,
  TALVO_ERROR_ONBOARDING_EXISTS = 18,
  TALVO_ERROR_GROUP_MIGRATED = 19,
  TALVO_ERROR_NOT_DOMAIN_JOINED = 20,
  TALVO_ERROR_SERVER_UNREACHABLE = 21,
  TALVO_ERROR_UNKNOWN_FAILURE = 22
};

/* The voice that accent translation speaks with. */
typedef int32_t talvo_voice_type;
enum { TALVO_VOICE_FEMININE = 0, TALVO_VOICE_MASCULINE = 1, TALVO_VOICE_UNKNOWN = 2 };

/* What started a speaker's enrolment. */
typedef int32_t talvo_voice_personalisation_type;
enum { TALVO_VOICE_PERSONALISATION_MANUAL = 0, TALVO_VOICE_PERSONALISATION_AUTO = 1 };

/* Why the conversion of a direction was switched on or off. */
typedef int32_t talvo_synthesis_context;
enum {
  TALVO_SYNTHESIS_USER = 0,
  TALVO_SYNTHESIS_USER_PREFERENCE = 1,
  TALVO_SYNTHESIS_ADMIN = 2,
  TALVO_SYNTHESIS_APPLICATION = 3,
  TALVO_SYNTHESIS_CACHE = 4,
  TALVO_SYNTHESIS_DEACTIVATION = 5,
  TALVO_SYNTHESIS_NONE = 6
};

/* ---- Logins ------------------------------------------------------------------------------------------ */

typedef struct talvo_sdk_result {
  bool success;
  talvo_sdk_error_type error_type; /* has a meaning only after a failure */
  const char* message;             /* for people */
} talvo_sdk_result;

typedef struct talvo_feedback_event_data {
  bool success;
} talvo_feedback_event_data;

typedef struct talvo_user_info {
  const char* id;
  const char* first_name;
  const char* last_name;
  bool onboarding_pending;
} talvo_user_info;

typedef struct talvo_group_info {
  const char* id;
  const char* name;
} talvo_group_info;

/* What the user has chosen. "Inbound" is the speaker's direction; the others are the microphone's. */
typedef struct talvo_preferences {
  bool is_at_synthesis_enabled; /* accent translation */
  bool is_inbound_at_synthesis_enabled;
  bool is_nc_synthesis_enabled; /* noise cancellation */
  bool is_inbound_nc_synthesis_enabled;
  bool is_se_synthesis_enabled; /* speech enhancement */
  bool is_inbound_se_synthesis_enabled;
  talvo_voice_type voice;
  talvo_model_type last_active_tab; /* the product that the user last looked at */
  bool is_speaker_voice_personalized;
  bool app_guide_pending;
} talvo_preferences;

typedef struct talvo_language_attributes {
  const char* language_code; /* such as en-US */
  const char* display_text;
  bool is_beta;
} talvo_language_attributes;

typedef struct talvo_lt_transcription_config {
  bool display_source_language; /* show what was said */
  bool display_target_language; /* show the translation */
} talvo_lt_transcription_config;

/* The group's wishes for talvo_crossfade_mixer_config. */
typedef struct talvo_lt_audio_crossfade_config {
  bool is_enabled;
  int32_t crossfade_in_ms;
  int32_t crossfade_out_ms;
  float crossfade_activity_threshold;
  float crossfade_low_gain;
  float crossfade_ducking_level;
} talvo_lt_audio_crossfade_config;

/* Language translation. */
typedef struct talvo_lt_configuration {
  const talvo_language_attributes* lt_available_languages;
  size_t lt_available_languages_count;
  const char* lt_inbound_default_source_language;
  const char* lt_inbound_default_target_language;
  talvo_lt_transcription_config lt_inbound_transcription_config;
  const char* lt_default_source_language;
  const char* lt_default_target_language;
  talvo_lt_transcription_config lt_transcription_config;
  const talvo_lt_audio_crossfade_config* lt_audio_crossfade_config;
  bool lt_display_translation_latency;
} talvo_lt_configuration;

/* Speech intelligence: transcripts of calls and what is made of them. The texts may be null. */
typedef struct talvo_qsi_configuration {
  bool qsi_action_items;
  bool qsi_discussion_points;
  bool qsi_fraud_alerts;
  bool qsi_free_text_notes;
  const char* stt_model_version;
  const char* pii_model_version;
  const char* eoc_model_version;
  const char* inbound_model_parameters;
  const char* outbound_model_parameters;
} talvo_qsi_configuration;

typedef struct talvo_widget_configuration {
  bool is_widget_enabled;
  bool is_widget_closeable;
} talvo_widget_configuration;

/* Settings of the user's group. "Ability" tells what the user may switch. */
typedef struct talvo_settings {
  bool is_toggle_ability_enabled;
  bool is_incoming_nc_synthesis_ability_enabled;
  bool is_incoming_se_synthesis_ability_enabled;
  bool is_outgoing_at_synthesis_ability_enabled;
  bool is_incoming_at_synthesis_ability_enabled;
  const bool* outbound_requested_synthesis_state; /* what the administrator wants, if anything */
  const bool* inbound_requested_synthesis_state;
  bool enable_talvo_mic_by_default;
  bool enable_talvo_speaker_by_default;
  bool is_volume_optimization_enabled;
  bool is_echo_cancellation_enabled;
  bool is_volume_change_enabled;
  bool is_mic_mute_allowed;
  bool is_speaker_mute_allowed;
  bool is_voice_personalization_enabled; /* users may enrol their voice */
  bool is_hear_your_voice_enabled;       /* users may listen to their converted voice */
  bool is_feedback_submission_enabled;
  const char* time_zone;
  talvo_widget_configuration widget_config;
  const talvo_lt_configuration* lt_configuration;
  bool auto_enable_talvo_on_launch;
  bool is_speech_intelligence_enabled;
  const talvo_qsi_configuration* qsi_configuration;
  bool is_voice_selection_disabled;
} talvo_settings;

typedef struct talvo_activation_event_data {
  talvo_sdk_result result;
  const char* machine_name;
  const char* preferred_mic_uid; /* device identifiers */
  const char* preferred_spkr_uid;
  bool is_talvo_device_found;
  talvo_user_info user_info;
  talvo_group_info group_info;
  const talvo_model_type* features; /* products that the group has */
  size_t features_count;
  talvo_settings settings;
  talvo_preferences preferences;
  const char* workspace_key; /* from here on: known only for users of the older account service */
  const char* login_id;
  int32_t agent_id;
  int32_t team_id;
  int32_t workspace_id;
} talvo_activation_event_data;

/* Fresh data of the logged-in user's group. */
typedef struct talvo_heartbeat_event_data {
  talvo_user_info user_info;
  talvo_group_info group_info;
  const talvo_model_type* features;
  size_t features_count;
  talvo_settings settings;
} talvo_heartbeat_event_data;

/* ---- Devices, calls and models ----------------------------------------------------------------------- */

typedef struct talvo_audio_device {
  const char* id;
  const char* name;
  talvo_device_type type;
  bool is_default; /* the system's choice for this direction */
} talvo_audio_device;

typedef struct talvo_audio_device_list {
  const talvo_audio_device* items; /* null when there are none */
  size_t count;
} talvo_audio_device_list;

typedef struct talvo_device_in_use_data {
  talvo_device_type device;
  bool in_use;
} talvo_device_in_use_data;

typedef struct talvo_call_track_event_data {
  const char* call_id;
  const char* start_time;
  const char* end_time;             /* empty while the call lasts */
  const char* const* process_names; /* of the programs that have the call's audio sessions */
  size_t process_names_count;
} talvo_call_track_event_data;

/* The end of a speaker's enrolment. */
typedef struct talvo_voice_personalisation_result {
  int32_t status; /* 0: the voice was accepted; 2: it was not, or another enrolment is running */
  talvo_voice_personalisation_type type;
} talvo_voice_personalisation_result;

typedef struct talvo_model_version {
  talvo_model_type model_type;
  const char* version;
} talvo_model_version;

typedef struct talvo_model_version_list {
  const talvo_model_version* items; /* null when there are none */
  size_t count;
} talvo_model_version_list;

typedef struct talvo_model_ready_status {
  talvo_model_type model_type;
  bool is_outbound; /* for the microphone */
  bool is_remote;   /* runs on the vendor's servers and has no file */
  const char* model_version;
  bool is_ready;
} talvo_model_ready_status;

typedef struct talvo_model_load_event_data {
  talvo_model_type model_type;
  bool is_outbound;
  const char* model_version;
  bool is_remote;
} talvo_model_load_event_data;

/* ---- Conversion of the SDK's own devices ------------------------------------------------------------- */

typedef struct talvo_pipeline_state_event_data {
  talvo_pipeline_state state;
  talvo_device_type device;
} talvo_pipeline_state_event_data;

typedef struct talvo_transcript_event_data {
  const char* transcript; /* as the translation service wrote it */
  talvo_device_type device;
} talvo_transcript_event_data;

/* The languages that the translation service settled on. */
typedef struct talvo_language_route_data {
  const char* lang_in;
  const char* lang_out;
  int32_t utterance_idx;
  bool is_final;
} talvo_language_route_data;

typedef struct talvo_language_route_event_data {
  talvo_language_route_data route;
  talvo_device_type device;
} talvo_language_route_event_data;

/* How far the translation of one utterance was behind, in the service's two measures; 0 without one. */
typedef struct talvo_speech_latency_data {
  int32_t utterance_idx;
  float ttfs_ms;
  float tals_ms;
} talvo_speech_latency_data;

typedef struct talvo_speech_latency_event_data {
  talvo_speech_latency_data latency;
  talvo_device_type device;
} talvo_speech_latency_event_data;

typedef struct talvo_direction_synthesis_state {
  bool enabled; /* conversion is switched on */
  bool engaged; /* and there is sound to convert */
  int32_t state;
} talvo_direction_synthesis_state;

typedef struct talvo_synthesis_state_event_data {
  talvo_direction_synthesis_state microphone;
  talvo_direction_synthesis_state speaker;
} talvo_synthesis_state_event_data;

/* What the SDK tells its host. Every function may be null; all are given `user_data`. They run one after the
   other on the SDK's own thread, which has other work too: a callback returns soon. */
typedef struct talvo_sdk_events {
  void* user_data;
  /* The list of audio devices changed. */
  void (*audio_devices_notify)(const talvo_audio_device* devices, size_t count, void* user_data);
  /* A login ended, well or not. */
  void (*activation_notify)(const talvo_activation_event_data* login, void* user_data);
  /* The user was logged out, by the host or by the account service. */
  void (*deactivation_notify)(const talvo_sdk_result* logout, void* user_data);
  /* The group's settings were read again. */
  void (*heartbeat_notify)(const talvo_heartbeat_event_data* heartbeat, void* user_data);
  /* Feedback was sent, or could not be. */
  void (*feedback_notify)(const talvo_feedback_event_data* feedback, void* user_data);
  /* A program began or ceased to use a device. */
  void (*device_in_use_notify)(const talvo_device_in_use_data* use, void* user_data);
  /* A call began or ended. */
  void (*call_track_notify)(const talvo_call_track_event_data* call, void* user_data);
  /* An enrolment of the speaker's voice ended. */
  void (*voice_personalisation_notify)(const talvo_voice_personalisation_result* result, void* user_data);
  /* A direction's connection to the servers that convert its sound changed. */
  void (*pipeline_state_notify)(const talvo_pipeline_state_event_data* change, void* user_data);
  /* Language translation: a transcript, the languages that were settled on, the delay. */
  void (*transcript_notify)(const talvo_transcript_event_data* transcript, void* user_data);
  void (*language_route_notify)(const talvo_language_route_event_data* route, void* user_data);
  void (*speech_latency_notify)(const talvo_speech_latency_event_data* latency, void* user_data);
  /* Models that the user's group has chosen became ready for use, or ceased to be. Processors don't follow
     that choice: they run the newest ones in `models_dir`. */
  void (*model_ready_notify)(const talvo_model_ready_status* models, size_t count, void* user_data);
  /* A model was loaded for one of the SDK's own devices; an audio processor's is not told. */
  void (*model_load_notify)(const talvo_model_load_event_data* load, void* user_data);
  /* Meant for conversion that is switched on or off in some direction. This version never calls it. */
  void (*synthesis_state_notify)(const talvo_synthesis_state_event_data* state, void* user_data);
} talvo_sdk_events;

/* ---- The SDK ----------------------------------------------------------------------------------------- */

typedef struct talvo_sdk talvo_sdk;

typedef struct talvo_init_params {
  talvo_environment_type env;
  /* For the SDK's data; logs go to "logs" inside. SDKs that share it send each other's waiting telemetry, so
     those of different accounts or environments need directories of their own. */
  const char* storage_dir;
  const char* models_dir;      /* model files that came with the program */
  const char* dyn_models_dir;  /* model files that the SDK downloads; by default inside storage_dir */
  const char* microphone_name; /* how the SDK's own devices are called */
  const char* speaker_name;
  talvo_sdk_events events;
} talvo_init_params;

/* The vendor's production services, the current folder, no callbacks. */
TALVO_API talvo_init_params talvo_init_params_default(void);

TALVO_API int talvo_sdk_create(const talvo_init_params* params, talvo_sdk** sdk);

/* Waiting calls on other threads end with a failure, and processors that still live return empty frames. No
   callback runs when this returns; inside a callback, none begins any more. */
TALVO_API int talvo_sdk_destroy(talvo_sdk* sdk);

TALVO_API int talvo_sdk_get_version(talvo_sdk* sdk, char** version);

/* The microphone's model for each voice product that has one: the group's choice, or else the best one that
   came with the program. Processors don't follow that choice: they run the newest one in `models_dir`. */
TALVO_API int talvo_sdk_get_model_versions(talvo_sdk* sdk, talvo_model_version_list** versions);

/* Logins. While a user is logged in, every further one fails. */

/* With what the last login left behind. */
TALVO_API int talvo_sdk_cached_activate_user(talvo_sdk* sdk, talvo_activation_event_data** login);
TALVO_API int talvo_sdk_cached_activate_user_async(talvo_sdk* sdk);

/* `force` ends a session that the user has elsewhere. */
TALVO_API int talvo_sdk_activate_user(talvo_sdk* sdk, const char* group_id, const char* user_id, bool force,
                                      talvo_activation_event_data** login);
TALVO_API int talvo_sdk_activate_user_async(talvo_sdk* sdk, const char* group_id, const char* user_id,
                                            bool force);

/* No callback follows. */
TALVO_API int talvo_sdk_activate_api_key(talvo_sdk* sdk, const char* api_key, talvo_sdk_result** login);

TALVO_API int talvo_sdk_deactivate_user(talvo_sdk* sdk, talvo_sdk_result** logout);
TALVO_API int talvo_sdk_deactivate_user_async(talvo_sdk* sdk);

/* Sends the user's opinion together with the SDK's logs. */
TALVO_API int talvo_sdk_submit_feedback(talvo_sdk* sdk, bool satisfied, const char* description,
                                        talvo_feedback_event_data** feedback);
TALVO_API int talvo_sdk_submit_feedback_async(talvo_sdk* sdk, bool satisfied, const char* description);

TALVO_API void talvo_string_free(char* string);
TALVO_API void talvo_model_version_list_free(talvo_model_version_list* versions);
TALVO_API void talvo_sdk_result_free(talvo_sdk_result* result);
TALVO_API void talvo_activation_event_data_free(talvo_activation_event_data* login);
TALVO_API void talvo_feedback_event_data_free(talvo_feedback_event_data* feedback);

/* ---- Audio processors -------------------------------------------------------------------------------- */

/* Converts one stream of sound. */
typedef struct talvo_processor talvo_processor;

typedef struct talvo_audio_frame {
  const float* samples; /* between -1 and 1, the channels interleaved */
  size_t frame_count;   /* samples per channel */
} talvo_audio_frame;

typedef struct talvo_transcript_segment {
  const char* start; /* times as whoever made the transcript writes them */
  const char* end;
  double probability; /* how sure the text is, from 0 to 1 */
  const char* text;
  const char* redacted_text; /* without personal data; empty unless redaction was asked for */
} talvo_transcript_segment;

typedef struct talvo_transcript_data {
  const talvo_transcript_segment* complete; /* won't change any more */
  size_t complete_count;
  const talvo_transcript_segment* partial; /* a later frame may replace them; translations only */
  size_t partial_count;
  int32_t utterance_idx; /* counts from 0 and joins the frames of one utterance */
  const char* language_code;
} talvo_transcript_data;

typedef struct talvo_text_frame {
  talvo_transcript_type type;
  talvo_transcript_data transcript_data;
} talvo_text_frame;

typedef void (*talvo_text_callback)(const talvo_text_frame* transcript, void* user_data);

typedef struct talvo_cloud_inferencing_params {
  bool use_pcm16; /* send uncompressed 16-bit samples */
} talvo_cloud_inferencing_params;

typedef struct talvo_audio_attributes {
  uint32_t sampling_rate; /* Hz, of all frames in and out, from 8000 to 192000; always to be set */
  uint16_t channels;      /* 1 or 2, likewise; two are mixed, and come back alike */
  const char* model_name; /* such as "nc", as the vendor tells; null for language translation */
  bool cloud_inferencing; /* on the vendor's servers; false: on this machine, with local model files */
  talvo_cloud_inferencing_params cloud_inferencing_params;
  /* Tells when the servers are connected or lost. Frames pass unchanged until the state is
     TALVO_PIPELINE_RUNNING. That no connection can be made is told before talvo_sdk_create_audio_processor()
     returns, on the thread that called it. */
  void (*audio_pipeline_state_notify)(talvo_pipeline_state state, void* user_data);
  void* user_data;
} talvo_audio_attributes;

/* Has the processor transcribe the sound in place of converting it: it gives empty frames, and calls back
   once for each turn of speech, in order. That happens on this machine whatever `cloud_inferencing` says,
   with the newest STT and PII files in `models_dir`; both must be there. `model_name` chooses no file, but
   must name an entitled model, such as "stt".

   Personal data is recognised by the words around it. A turn is therefore held until a later one has come and
   the call has ten words, or until no speech has begun for 8 s. Destroy the processor to get the last
   turns. */
typedef struct talvo_asr_attributes {
  bool redaction;               /* also give the text without personal data; "[REDACTED]" where that fails */
  talvo_text_callback callback; /* always to be set */
  void* user_data;
} talvo_asr_attributes;

/* How translated speech is laid over the speaker's own voice. */
typedef struct talvo_crossfade_mixer_config {
  int32_t fade_in_ms;
  int32_t fade_out_ms;
  int32_t debounce_ms;      /* how long the translation must pause before it fades out */
  float activity_threshold; /* the root mean square from which the translation counts as speech */
  float lo_gain;            /* of the speaker's own voice at all times */
  float ducking_level;      /* of the speaker's own voice, on top, while the translation speaks */
} talvo_crossfade_mixer_config;

typedef struct talvo_language_translation_config {
  const char* language_in;     /* such as en-US */
  const char* language_out;    /* such as es-ES */
  const char* conversation_id; /* the same for both sides of a call, so that they share their context */
  /* For the SDK's own devices. An audio processor always gives the translation alone. */
  const talvo_crossfade_mixer_config* crossfade_config;
  talvo_text_callback callback;
  void* user_data;
} talvo_language_translation_config;

typedef struct talvo_processor_attributes {
  talvo_audio_attributes audio_attributes;
  const talvo_asr_attributes* asr_attributes;
  const talvo_language_translation_config* lt_config; /* not with a model name or ASR attributes */
} talvo_processor_attributes;

/* One channel, converted on the vendor's servers. */
TALVO_API talvo_processor_attributes talvo_processor_attributes_default(void);

/* Needs a logged-in user whose group has the model. Callbacks run on threads of the processor. */
TALVO_API int talvo_sdk_create_audio_processor(talvo_sdk* sdk, const talvo_processor_attributes* attributes,
                                               talvo_processor** processor);

/* Takes the next piece of the stream, a tenth of a second at most, at the pace at which it is spoken, and
   gives what is ready: nothing at first, then at most rates a short frame, then on average as much as went
   in, or less where it makes up for a stall in a pause. The converted samples belong to the processor and are
   valid until its next frame or its end. After the last input push silence until as many samples have come
   out as went in, for a second at most. */
TALVO_API int talvo_processor_process_frame(talvo_processor* processor, const talvo_audio_frame* frame,
                                            talvo_audio_frame* converted);

/* No callback of the processor runs when this returns; inside a callback, none begins any more.

   A processor that transcribes first delivers its open turns, which takes 5 s at most and may call back on
   this thread: hold no lock that the callback needs. The handle is no longer valid by then. These turns are
   lost when it is destroyed inside any callback, and when the SDK ends first. */
TALVO_API int talvo_processor_destroy(talvo_processor* processor);

/* ---- The SDK's own devices ---------------------------------------------------------------------------

   A virtual microphone and a virtual speaker, which other programs choose in place of the real ones. This
   system doesn't have them. */

typedef struct talvo_synthesis_params {
  bool enable;
  talvo_model_type model;
  const char* device; /* name of the direction's audio device; null for none */
  talvo_voice_type gender;
  talvo_synthesis_context context;
  const char* reason;
  bool is_mic;
  const talvo_language_translation_config* lt_config;
} talvo_synthesis_params;

/* Off, for the microphone. */
TALVO_API talvo_synthesis_params talvo_synthesis_params_default(void);

/* Without such devices this only logs a warning. */
TALVO_API int talvo_sdk_synthesis(talvo_sdk* sdk, const talvo_synthesis_params* params);

/* The machine's sound devices, without the SDK's own. On this system the list is empty. */
TALVO_API int talvo_sdk_get_audio_devices(talvo_sdk* sdk, talvo_audio_device_list** devices);
TALVO_API void talvo_audio_device_list_free(talvo_audio_device_list* devices);

/* Records the user from one of these devices, for a minute at most, so that accent translation can keep the
   voice. Needs a logged-in user, and no other enrolment running. */
TALVO_API int talvo_sdk_start_speaker_enrollment(talvo_sdk* sdk, const char* device_id,
                                                 talvo_voice_personalisation_type type,
                                                 talvo_sdk_result** started);

/* Returns at once and answers through voice_personalisation_notify. */
TALVO_API int talvo_sdk_stop_speaker_enrollment(talvo_sdk* sdk, talvo_voice_personalisation_type type);

#ifdef __cplusplus
}
#endif

#endif
