// The C++ form of each request. Each function takes that form apart, so that an attribute that the C API
// doesn't know yet doesn't compile. Names stand in the order of the record's fields.
#include "c_api/requests.h"

#include <optional>
#include <string>

#include "c_api/records.h"

namespace talvo::c_api {
namespace {

std::string Text(const char* from) {
  return from ? from : "";
}

template <typename Enum>
Enum Value(std::int32_t from) {
  return static_cast<Enum>(from);
}

// ---- Callbacks: the C function gets the C form of what the SDK reports

template <typename Function, typename Record>
Function Callback(void (*from)(const Record*, void*), void* user_data) {
  if (!from) return nullptr;
  return [=](const auto& event) { from(MakeRecord(event).get(), user_data); };
}

template <typename Function, typename Record>
Function Callback(void (*from)(const Record*, std::size_t, void*), void* user_data) {
  if (!from) return nullptr;
  return [=](const auto& events) {
    from(MakeRecords(events.data(), events.size()).get(), events.size(), user_data);
  };
}

template <typename Function>
Function Callback(void (*from)(std::int32_t, void*), void* user_data) {
  if (!from) return nullptr;
  return [=](auto value) { from(static_cast<std::int32_t>(value), user_data); };
}

// Both languages give a callback the same name.
#define CALLBACK(name) name = Callback<decltype(name)>(from.name, from.user_data)

SdkEvents FromC(const talvo_sdk_events& from) {
  SdkEvents to;
  auto& [audio_devices_notify, activation_notify, deactivation_notify, heartbeat_notify, feedback_notify,
         device_in_use_notify, call_track_notify, voice_personalisation_notify, pipeline_state_notify,
         transcript_notify, language_route_notify, speech_latency_notify, model_ready_notify,
         model_load_notify, synthesis_state_notify] = to;
  CALLBACK(audio_devices_notify);
  CALLBACK(activation_notify);
  CALLBACK(deactivation_notify);
  CALLBACK(heartbeat_notify);
  CALLBACK(feedback_notify);
  CALLBACK(device_in_use_notify);
  CALLBACK(call_track_notify);
  CALLBACK(voice_personalisation_notify);
  CALLBACK(pipeline_state_notify);
  CALLBACK(transcript_notify);
  CALLBACK(language_route_notify);
  CALLBACK(speech_latency_notify);
  CALLBACK(model_ready_notify);
  CALLBACK(model_load_notify);
  CALLBACK(synthesis_state_notify);
  return to;
}

// ---- Parts of requests

AudioAttributes FromC(const talvo_audio_attributes& from) {
  AudioAttributes to;
  auto& [sampling_rate, channels, model_name, cloud_inferencing, cloud_inferencing_params,
         audio_pipeline_state_notify] = to;
  sampling_rate = from.sampling_rate;
  channels = from.channels;
  model_name = Text(from.model_name);
  cloud_inferencing = from.cloud_inferencing;
  auto& [use_pcm16] = cloud_inferencing_params;
  use_pcm16 = from.cloud_inferencing_params.use_pcm16;
  CALLBACK(audio_pipeline_state_notify);
  return to;
}

ASRAttributes FromC(const talvo_asr_attributes& from) {
  ASRAttributes to;
  auto& [redaction, callback] = to;
  redaction = from.redaction;
  CALLBACK(callback);
  return to;
}

CrossfadeMixerConfig FromC(const talvo_crossfade_mixer_config& from) {
  CrossfadeMixerConfig to;
  auto& [fade_in_ms, fade_out_ms, debounce_ms, activity_threshold, lo_gain, ducking_level] = to;
  fade_in_ms = from.fade_in_ms;
  fade_out_ms = from.fade_out_ms;
  debounce_ms = from.debounce_ms;
  activity_threshold = from.activity_threshold;
  lo_gain = from.lo_gain;
  ducking_level = from.ducking_level;
  return to;
}

LanguageTranslationConfig FromC(const talvo_language_translation_config& from) {
  LanguageTranslationConfig to;
  auto& [language_in, language_out, conversation_id, crossfade_config, callback] = to;
  language_in = Text(from.language_in);
  language_out = Text(from.language_out);
  conversation_id = Text(from.conversation_id);
  if (from.crossfade_config) crossfade_config = FromC(*from.crossfade_config);
  CALLBACK(callback);
  return to;
}

#undef CALLBACK

}  // namespace

// ---- Requests

AppInitParams FromC(const talvo_init_params& from) {
  AppInitParams to;
  auto& [env, storage_dir, models_dir, dyn_models_dir, microphone_name, speaker_name] =
      static_cast<InitParamsBase&>(to);
  env = Value<EnvironmentType>(from.env);
  if (from.storage_dir) storage_dir = from.storage_dir;
  if (from.models_dir) models_dir = from.models_dir;
  dyn_models_dir = Text(from.dyn_models_dir);
  microphone_name = Text(from.microphone_name);
  speaker_name = Text(from.speaker_name);
  static_cast<SdkEvents&>(to.events) = FromC(from.events);
  return to;
}

ProcessorAttributes FromC(const talvo_processor_attributes& from) {
  ProcessorAttributes to;
  auto& [audio_attributes, asr_attributes, lt_config] = to;
  audio_attributes = FromC(from.audio_attributes);
  if (from.asr_attributes) asr_attributes = FromC(*from.asr_attributes);
  if (from.lt_config) lt_config = FromC(*from.lt_config);
  return to;
}

SynthesisParams FromC(const talvo_synthesis_params& from) {
  SynthesisParams to;
  auto& [enable, model, device, gender, context, reason, is_mic, lt_config] = to;
  enable = from.enable;
  model = Value<ModelType>(from.model);
  device = Text(from.device);
  gender = Value<VoiceType>(from.gender);
  context = Value<SynthesisContext>(from.context);
  reason = Text(from.reason);
  is_mic = from.is_mic;
  if (from.lt_config) lt_config = FromC(*from.lt_config);
  return to;
}

}  // namespace talvo::c_api
