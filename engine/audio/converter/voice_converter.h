// What every voice product is to the audio path: something that takes mono samples at one rate and gives them
// back converted, perhaps at another, a little later.
//
//   converter->LoadUnifiedModel(config);  // throws when it fails
//   converter->ProcessSamples(true, in);  // at GetInputFrequency()
//   if (converter->GetProcessedSamples(true, out)) Play(out);  // at GetOutputFrequency()
//
// A local converter runs a model file on this machine, a remote one has a session on the vendor's servers,
// and a passthrough converter changes nothing.
//
// ProcessSamples and GetProcessedSamples are called on an audio thread, one at a time each. They never wait
// for the conversion: a block that finds no room is dropped whole. Nobody may load or unload meanwhile.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "audio/converter/model_load_config.h"
#include "common/enums.h"
#include "talvo/audio_events.h"
#include "talvo/processor.h"

namespace talvo {

// How much sound a converter's rings hold at least, before and after the conversion.
inline constexpr int kConverterRingMs = 300;

// What a session on the servers reports, each with the converter's direction. All run on threads of the
// session; any may be empty.
struct ConverterCallbacks {
  std::function<void(PipelineState, DeviceType)> pipeline_state;
  std::function<void(const std::string&, DeviceType)> transcript;  // as the servers write it
  std::function<void(const LanguageRouteData&, DeviceType)> language_route;
  std::function<void(const SpeechLatencyData&, DeviceType)> speech_latency;
};

class IVoiceConverterBase {
 public:
  virtual ~IVoiceConverterBase() = default;

  virtual void LoadUnifiedModel(const ModelLoadConfig& config) = 0;
  // Also drops the sound that is under way.
  virtual void UnloadModel() = 0;

  virtual void ProcessSamples(bool synth_enabled, std::span<const float> samples) = 0;
  // Fills `out` with converted sound, or with the original while `synth_enabled` is false. When there isn't
  // enough yet, the result is false and nothing is taken.
  virtual bool GetProcessedSamples(bool synth_enabled, std::span<float> out) = 0;

  // 0 while no model is loaded.
  virtual int GetInputFrequency() = 0;
  virtual int GetOutputFrequency() = 0;
  virtual InferenceType GetConverterType() const = 0;

  // How often the conversion was too slow or the caller too fast since the last call.
  virtual std::uint32_t GetDropCountAndReset() { return 0; }

  // The rest concerns sessions on the servers alone.

  // For sessions that are opened later, too.
  virtual void SetCallbacks(ConverterCallbacks) {}
  // Other languages for a running translation; false when it didn't take them.
  virtual bool UpdateLanguageConfig(const LanguageTranslationConfig&) { return false; }
  // A session of a voice product lasts while the agent's microphone is engaged.
  virtual void SetTalvoMicStatus(bool) {}
};

}  // namespace talvo
