// One direction of a call on the SDK's own sound devices: the agent's voice from the microphone, or the other
// side's on its way to the speaker. No host can reach these devices on Linux.
//
//   source -> mono -> echo cancellation -> gain control -> speech intelligence -> converter -> sink
//                     (microphone only)
//
// The engine has a local converter, a remote one, and during a speaker pass-through a third. One of them is
// active: it gets the sound and answers the questions.
//
// Linux has no device back-end. Start() fails there and no sound ever comes, but models load all the same.
//
// One thread controls an engine. The device callbacks at the end run on the elements' threads and never wait
// for it: while it replaces what they work with, they drop their blocks. No callback that the engine is given
// may call back into it; each only hands its news on.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "audio/converter/voice_converter.h"
#include "audio/devices/audio_element.h"
#include "audio/direction/mic_aec_pipeline.h"
#include "audio/echo/aec_integration.h"
#include "audio/gain/agc_processor.h"
#include "samples/audio_utils.h"

namespace talvo {

class QSIController;

struct StreamErrorInfo {
  DeviceType device_type = DeviceType::Microphone;  // Microphone for a source, Speaker for a sink
  AudioStreamError error = AudioStreamError::NoError;
  std::string device_id;
  std::string error_msg;
};

// What a device back-end brings to an engine. Each may be missing.
struct DeviceStreams {
  std::unique_ptr<IAudioElement> input;
  std::unique_ptr<IAudioElement> output;
  std::unique_ptr<IAGCProcessor> gain;  // lasts until the next Stop()
};

class ConverterEngine {
 public:
  // The names are those of the SDK's virtual devices. `on_stream_error` runs on an element's thread.
  ConverterEngine(bool is_microphone, std::string microphone_name, std::string speaker_name,
                  std::function<void(const StreamErrorInfo&)> on_stream_error);
  ~ConverterEngine();
  ConverterEngine(const ConverterEngine&) = delete;
  ConverterEngine& operator=(const ConverterEngine&) = delete;

  // Makes the converters; a second call does nothing. `buffer_ms` is the length of the devices' blocks.
  void Initialize(std::string models_dir, std::string logs_dir, int buffer_ms,
                  const std::string& storage_dir);
  // After Initialize(). Replaces all four.
  void SetCallbacks(const ConverterCallbacks& callbacks);
  // It hears the sound before the conversion. It may be null, and otherwise outlives the engine.
  void SetQSIController(QSIController* controller) { qsi_controller_ = controller; }

  // ---- Models and conversion

  // Into the converter that the product runs on, which becomes the active one. Throws AudioEngineException
  // when there is none, and whatever the converter throws; synthesis is off then.
  void LoadModel(const ModelLoadConfig& config);
  // Throws AudioEngineException unless the pipeline is stopped.
  void UnloadModel();
  // Loads or unloads, as `synth_enabled` says, and leaves the synthesis flag and the sample rates as they are.
  // A failure is only logged.
  void RemoteSynthesis(const ModelLoadConfig& config);
  // Ends a translation. The remote converter stays the active one.
  void EndRemoteSynthesis();
  void EnableSynthesis(bool enabled);
  bool IsSynthesisEnabled() const { return synthesis_enabled_; }
  // Empty for a file that can't be read; "{}" before Initialize().
  std::string GetModelMetadata(const std::string& path) const;
  std::uint32_t GetDropCountAndReset();

  // ---- Sessions on the servers, see VoiceConverterRemote

  bool IsRemoteInference() const;
  bool UpdateLanguageConfig(const LanguageTranslationConfig& config);
  void SetTalvoMicStatus(bool engaged);
  void UpdateRemoteSessionConfig(const ModelLoadConfig& config);
  void RetryDeferredRemoteSessionIfEngaged();

  // ---- Devices and the pipeline

  // These three throw AudioEngineException unless the pipeline is stopped.
  void UseInputDevice(const std::string& device_id);
  void UseOutputDevice(const std::string& device_id);
  bool Start();

  void Stop();
  // Neither looks at the state before: a stopped engine that is paused counts as started.
  void Pause();
  void UnPause();
  std::string GetCurrentDevice(bool input) const;
  bool IsPipelineStarted() const { return state_ != AudioStreamState::Stopped; }
  bool IsPipelineRunning() const { return state_ == AudioStreamState::Running; }
  bool IsPipelinePaused() const { return state_ == AudioStreamState::Paused; }
  bool IsPipelineStopped() const { return state_ == AudioStreamState::Stopped; }

  // ---- Echo cancellation and gain

  void SetAgc(bool enabled) { agc_enabled_ = enabled; }
  void SetAecEnabled(bool enabled) { aec_.SetEnabled(enabled); }
  // False when the canceller can't be made; the sound passes unchanged then.
  bool SetAecAlgorithm(AecAlgorithm algorithm);
  // None after a hard failure.
  AecAlgorithm GetAecAlgorithm() const { return aec_.GetAlgorithm(); }
  // The callback runs on the source's thread.
  void SetAecHardFailureCallback(std::function<void(std::string)> callback);
  // Both engines get the same one: the speaker's side fills it, the microphone's reads it.
  void SetSpeakerReferenceBuffer(std::shared_ptr<SpeakerReferenceBuffer> buffer);
  // Has the speaker's engine play the sound unchanged, so that there is a reference while no model runs.
  void StartSpeakerPassthrough(const std::string& output_device_id);
  void StopSpeakerPassthrough();

  // ---- For a device back-end

  // The source tells its channels now. Throws AudioEngineException unless the pipeline is stopped.
  void AttachStreams(DeviceStreams streams);
  // Once the microphone's source has started and knows its rate. Until then its sound is dropped.
  void CompleteMicAecSetup();

  // The device callbacks. The source gives interleaved samples; the sink gets mono ones, and silence with the
  // result false. Neither throws, nor allocates once the blocks have had their greatest length.
  bool ProcessRawInSamples(std::span<const float> samples);
  bool ProcessRawOutSamples(std::span<float> out);
  void OnStreamError(AudioElementType element, AudioStreamError error, const std::string& text);

 private:
  // Keeps both device callbacks out as long as it lives.
  struct CallbacksShutOut {
    std::unique_lock<std::mutex> input, output;
    void LetIn() { input.unlock(), output.unlock(); }
    void ShutOut() { input.lock(), output.lock(); }
  };
  CallbacksShutOut ShutOutCallbacks() {
    return {std::unique_lock(input_mutex_), std::unique_lock(output_mutex_)};
  }

  DeviceType Direction() const { return is_microphone_ ? DeviceType::Microphone : DeviceType::Speaker; }
  std::string_view LogTag() const { return is_microphone_ ? "mic" : "spkr"; }
  IVoiceConverterBase* GetProcessor(InferenceType type) const;
  void SwitchTo(IVoiceConverterBase& target, CallbacksShutOut& shut_out, const std::function<void()>& load);
  void FailIfPipelineIsRunning(std::string_view operation) const;
  void StopStreams();
  void ActivatePassthrough(int sample_rate);
  std::span<const float> CleanInput(std::span<const float> samples);
  void Dump(std::string_view stage, std::span<const float> samples, int sample_rate, int channels) const;

  const bool is_microphone_;
  const std::string microphone_name_;  // a back-end opens the virtual devices by these two
  const std::string speaker_name_;
  const std::function<void(const StreamErrorInfo&)> on_stream_error_;

  // The controlling thread alone uses these.
  int buffer_ms_ = 20;
  std::unique_ptr<IVoiceConverterBase> local_;
  std::unique_ptr<IVoiceConverterBase> remote_;
  std::unique_ptr<IVoiceConverterBase> passthrough_;
  std::shared_ptr<SpeakerReferenceBuffer> speaker_reference_;  // for a back-end's SpeakerRefObserver

  // Any thread.
  std::atomic<AudioStreamState> state_ = AudioStreamState::Stopped;
  std::atomic<bool> synthesis_enabled_ = false;
  std::atomic<bool> agc_enabled_ = false;
  std::atomic<QSIController*> qsi_controller_ = nullptr;
  AecIntegration aec_;

  mutable std::mutex device_ids_mutex_;
  std::string input_device_id_;
  std::string output_device_id_;

  // Each device callback holds its mutex for a block. What follows changes only with both held, and so does
  // the model of a local converter.
  std::mutex input_mutex_;
  std::mutex output_mutex_;
  IVoiceConverterBase* active_ = nullptr;
  int in_sample_rate_ = 8000;  // of the active converter
  int out_sample_rate_ = 8000;
  int input_channels_ = 1;
  Scratch mono_;
  std::unique_ptr<MicAecPipeline> mic_pipeline_;  // there from CompleteMicAecSetup() to the next stop
  DeviceStreams streams_;
};

}  // namespace talvo
