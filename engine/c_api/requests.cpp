// The C++ form of each request, field by field.
#include "c_api/requests.h"

#include <optional>
#include <string>

#include "c_api/records.h"

// A field that is forgotten below doesn't compile.
#pragma GCC diagnostic error "-Wmissing-field-initializers"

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

SdkEvents FromC(const talvo_sdk_events& from) {
#define CALLBACK(name) .name = Callback<decltype(SdkEvents::name)>(from.name, from.user_data)
  return {CALLBACK(audio_devices_notify),  CALLBACK(activation_notify),
          CALLBACK(deactivation_notify),   CALLBACK(heartbeat_notify),
          CALLBACK(feedback_notify),       CALLBACK(device_in_use_notify),
          CALLBACK(call_track_notify),     CALLBACK(voice_personalisation_notify),
          CALLBACK(pipeline_state_notify), CALLBACK(transcript_notify),
          CALLBACK(language_route_notify), CALLBACK(speech_latency_notify),
          CALLBACK(model_ready_notify),    CALLBACK(model_load_notify),
          CALLBACK(synthesis_state_notify)};
#undef CALLBACK
}

// ---- Parts of requests

CloudInferencingParams FromC(const talvo_cloud_inferencing_params& from) {
  return {.use_pcm16 = from.use_pcm16};
}

AudioAttributes FromC(const talvo_audio_attributes& from) {
  return {.sampling_rate = from.sampling_rate,
          .channels = from.channels,
          .model_name = Text(from.model_name),
          .cloud_inferencing = from.cloud_inferencing,
          .cloud_inferencing_params = FromC(from.cloud_inferencing_params),
          .audio_pipeline_state_notify = Callback<decltype(AudioAttributes::audio_pipeline_state_notify)>(
              from.audio_pipeline_state_notify, from.user_data)};
}

ASRAttributes FromC(const talvo_asr_attributes& from) {
  return {.redaction = from.redaction,
          .callback_ = Callback<decltype(ASRAttributes::callback_)>(from.callback, from.user_data)};
}

CrossfadeMixerConfig FromC(const talvo_crossfade_mixer_config& from) {
  return {.fade_in_ms = from.fade_in_ms,
          .fade_out_ms = from.fade_out_ms,
          .debounce_ms = from.debounce_ms,
          .activity_threshold = from.activity_threshold,
          .lo_gain = from.lo_gain,
          .ducking_level = from.ducking_level};
}

LanguageTranslationConfig FromC(const talvo_language_translation_config& from) {
  return {
      .language_in = Text(from.language_in),
      .language_out = Text(from.language_out),
      .conversation_id = Text(from.conversation_id),
      .crossfade_config = from.crossfade_config ? std::optional(FromC(*from.crossfade_config)) : std::nullopt,
      .callback = Callback<decltype(LanguageTranslationConfig::callback)>(from.callback, from.user_data)};
}

}  // namespace

// ---- Requests

AppInitParams FromC(const talvo_init_params& from) {
  AppInitParams to;
  to.env = Value<EnvironmentType>(from.env);
  if (from.storage_dir) to.storage_dir = from.storage_dir;
  if (from.models_dir) to.models_dir = from.models_dir;
  to.dyn_models_dir = Text(from.dyn_models_dir);
  to.microphone_name = Text(from.microphone_name);
  to.speaker_name = Text(from.speaker_name);
  static_cast<SdkEvents&>(to.events) = FromC(from.events);
  return to;
}

ProcessorAttributes FromC(const talvo_processor_attributes& from) {
  return {.audio_attributes = FromC(from.audio_attributes),
          .asr_attributes = from.asr_attributes ? std::optional(FromC(*from.asr_attributes)) : std::nullopt,
          .lt_config = from.lt_config ? std::optional(FromC(*from.lt_config)) : std::nullopt};
}

SynthesisParams FromC(const talvo_synthesis_params& from) {
  return {.enable = from.enable,
          .model = Value<ModelType>(from.model),
          .device = Text(from.device),
          .gender = Value<VoiceType>(from.gender),
          .context = Value<SynthesisContext>(from.context),
          .reason = Text(from.reason),
          .is_mic = from.is_mic,
          .lt_config = from.lt_config ? std::optional(FromC(*from.lt_config)) : std::nullopt};
}

}  // namespace talvo::c_api
