// The C++ form of each request. Each function first takes that form apart, which only counts its fields: an
// attribute that the C API doesn't know yet doesn't compile. Values are read and written by name.
#include "c_api/requests.h"

#include <cstdint>
#include <string>
#include <type_traits>

#include "c_api/records.h"

namespace talvo::c_api {
namespace {

void TakeText(const char* from, std::string& to) {
  if (from) to = from;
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
#define CALLBACK(name) to.name = Callback<decltype(to.name)>(from.name, from.user_data)

SdkEvents FromC(const talvo_sdk_events& from) {
  SdkEvents to;
  [[maybe_unused]] const auto& [audio_devices_notify, activation_notify, deactivation_notify,
                                heartbeat_notify, feedback_notify, device_in_use_notify, call_track_notify,
                                voice_personalisation_notify, pipeline_state_notify, transcript_notify,
                                language_route_notify, speech_latency_notify, model_ready_notify,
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

CloudInferencingParams FromC(const talvo_cloud_inferencing_params& from) {
  CloudInferencingParams to;
  [[maybe_unused]] const auto& [use_pcm16] = to;
  to.use_pcm16 = from.use_pcm16;
  return to;
}

AudioAttributes FromC(const talvo_audio_attributes& from) {
  AudioAttributes to;
  [[maybe_unused]] const auto& [sampling_rate, channels, model_name, cloud_inferencing,
                                cloud_inferencing_params, audio_pipeline_state_notify] = to;
  to.sampling_rate = from.sampling_rate;
  to.channels = from.channels;
  TakeText(from.model_name, to.model_name);
  to.cloud_inferencing = from.cloud_inferencing;
  to.cloud_inferencing_params = FromC(from.cloud_inferencing_params);
  CALLBACK(audio_pipeline_state_notify);
  return to;
}

ASRAttributes FromC(const talvo_asr_attributes& from) {
  ASRAttributes to;
  [[maybe_unused]] const auto& [redaction, callback] = to;
  to.redaction = from.redaction;
  to.callback_ = Callback<decltype(to.callback_)>(from.callback, from.user_data);
  return to;
}

CrossfadeMixerConfig FromC(const talvo_crossfade_mixer_config& from) {
  CrossfadeMixerConfig to;
  [[maybe_unused]] const auto& [fade_in_ms, fade_out_ms, debounce_ms, activity_threshold, lo_gain,
                                ducking_level] = to;
  to.fade_in_ms = from.fade_in_ms;
  to.fade_out_ms = from.fade_out_ms;
  to.debounce_ms = from.debounce_ms;
  to.activity_threshold = from.activity_threshold;
  to.lo_gain = from.lo_gain;
  to.ducking_level = from.ducking_level;
  return to;
}

LanguageTranslationConfig FromC(const talvo_language_translation_config& from) {
  LanguageTranslationConfig to;
  [[maybe_unused]] const auto& [language_in, language_out, conversation_id, crossfade_config, callback] = to;
  TakeText(from.language_in, to.language_in);
  TakeText(from.language_out, to.language_out);
  TakeText(from.conversation_id, to.conversation_id);
  if (from.crossfade_config) to.crossfade_config = FromC(*from.crossfade_config);
  CALLBACK(callback);
  return to;
}

#undef CALLBACK

}  // namespace

// ---- Requests

AppInitParams FromC(const talvo_init_params& from) {
  AppInitParams to;
  [[maybe_unused]] const auto& [env, storage_dir, models_dir, dyn_models_dir, microphone_name, speaker_name] =
      static_cast<const InitParamsBase&>(to);
  to.env = Value<EnvironmentType>(from.env);
  TakeText(from.storage_dir, to.storage_dir);
  TakeText(from.models_dir, to.models_dir);
  TakeText(from.dyn_models_dir, to.dyn_models_dir);
  TakeText(from.microphone_name, to.microphone_name);
  TakeText(from.speaker_name, to.speaker_name);
  static_cast<SdkEvents&>(to.events) = FromC(from.events);
  return to;
}

ProcessorAttributes FromC(const talvo_processor_attributes& from) {
  ProcessorAttributes to;
  [[maybe_unused]] const auto& [audio_attributes, asr_attributes, lt_config] = to;
  to.audio_attributes = FromC(from.audio_attributes);
  if (from.asr_attributes) to.asr_attributes = FromC(*from.asr_attributes);
  if (from.lt_config) to.lt_config = FromC(*from.lt_config);
  return to;
}

SynthesisParams FromC(const talvo_synthesis_params& from) {
  SynthesisParams to;
  [[maybe_unused]] const auto& [enable, model, device, gender, context, reason, is_mic, lt_config] = to;
  to.enable = from.enable;
  to.model = Value<ModelType>(from.model);
  TakeText(from.device, to.device);
  to.gender = Value<VoiceType>(from.gender);
  to.context = Value<SynthesisContext>(from.context);
  TakeText(from.reason, to.reason);
  to.is_mic = from.is_mic;
  if (from.lt_config) to.lt_config = FromC(*from.lt_config);
  return to;
}

// ---- What stands in a request before the host fills it in

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wmissing-field-initializers"

// Null stands for the default of all that C has pointers for.
template <typename Value>
static auto DefaultOf(const Value& value) {
  if constexpr (std::is_arithmetic_v<Value>) {
    return value;
  } else if constexpr (std::is_enum_v<Value>) {
    return static_cast<std::int32_t>(value);
  } else {
    return nullptr;
  }
}

#define DEFAULT(name) .name = DefaultOf(from.name)

static talvo_cloud_inferencing_params DefaultOf(const CloudInferencingParams& from) {
  return {DEFAULT(use_pcm16)};
}

static talvo_audio_attributes DefaultOf(const AudioAttributes& from) {
  return {DEFAULT(sampling_rate),
          DEFAULT(channels),
          DEFAULT(model_name),
          DEFAULT(cloud_inferencing),
          DEFAULT(cloud_inferencing_params),
          DEFAULT(audio_pipeline_state_notify),
          .user_data = nullptr};
}

talvo_init_params DefaultOf(const InitParams& from) {
  return {DEFAULT(env),
          DEFAULT(storage_dir),
          DEFAULT(models_dir),
          DEFAULT(dyn_models_dir),
          DEFAULT(microphone_name),
          DEFAULT(speaker_name),
          .events = {}};
}

talvo_processor_attributes DefaultOf(const ProcessorAttributes& from) {
  return {DEFAULT(audio_attributes), DEFAULT(asr_attributes), DEFAULT(lt_config)};
}

talvo_synthesis_params DefaultOf(const SynthesisParams& from) {
  return {DEFAULT(enable),  DEFAULT(model),  DEFAULT(device), DEFAULT(gender),
          DEFAULT(context), DEFAULT(reason), DEFAULT(is_mic), DEFAULT(lt_config)};
}

#undef DEFAULT
#pragma GCC diagnostic pop

}  // namespace talvo::c_api
