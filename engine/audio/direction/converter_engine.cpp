// What the controlling thread does with an engine. The way of the sound is in device_callbacks.cpp.
#include "audio/direction/converter_engine.h"

#include <algorithm>
#include <utility>

#include "audio/converter/passthrough_converter.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "audio/remote/voice_converter_factory.h"
#include "audio/remote/voice_converter_remote.h"
#include "catalogue/model_files.h"
#include "common/files.h"
#include "common/log.h"
#include "samples/audio_engine_exception.h"

namespace talvo {

// Controls sound conversion for one direction, microphone or speaker: it makes the converters,
// chooses the active one, and holds the device ids and streams. Initialize comes first, since it
// creates local_ and, if enabled, remote_; LoadModel then picks one of them and takes over its
// sample rates. active_ is a bare pointer to a converter owned by local_, remote_ or passthrough_,
// so it changes only while the callbacks are shut out. Changing devices or streams, unloading and
// starting are refused with an exception while the pipeline runs.
ConverterEngine::ConverterEngine(bool is_microphone, std::string microphone_name, std::string speaker_name,
                                 std::function<void(const StreamErrorInfo&)> on_stream_error)
    : is_microphone_(is_microphone),
      microphone_name_(std::move(microphone_name)),
      speaker_name_(std::move(speaker_name)),
      on_stream_error_(std::move(on_stream_error)) {
  aec_.SetEnabled(false);  // until somebody asks for it
}

// StopStream returns only when no callback is running any more, so none can touch the members that
// are destroyed next. StopStreams logs standard exceptions instead of letting them out of the
// destructor.
ConverterEngine::~ConverterEngine() {
  Log().info("ConverterEngine::~ConverterEngine");
  StopStreams();
}

void ConverterEngine::Initialize(std::string models_dir, std::string logs_dir, int buffer_ms,
                                 const std::string& storage_dir) {
  // local_ doubles as the mark of a finished setup. A second call changes nothing, not even the
  // buffer length.
  if (local_) return;
  const std::string_view direction = GetEnumName(Direction());
  Log().info("ConverterEngine: Creating Local Inference processor for {} device", direction);
  local_ = GetVoiceConverter(InferenceType::Local, Direction(), "", 0);

  RemoteSDKWrapper::GetInstance().LoadConfig(storage_dir);
  if (RemoteSDKWrapper::GetInstance().IsRemoteInferenceEnabled(Direction())) {
    Log().info(
        "ConverterEngine: Creating Remote Inference processor for {} device (SDK will initialize on first "
        "LoadModel)",
        direction);
    remote_ = GetVoiceConverter(InferenceType::Remote, Direction(), storage_dir, 0);
  } else {
    Log().info("ConverterEngine: Remote Inference disabled for {} device", direction);
  }

  buffer_ms_ = buffer_ms;
  fs::append_separator(models_dir);
  fs::append_separator(logs_dir);
  Log().info(
      "ConverterEngine::Initialize completed - modelsDir:'{}' logsDir:'{}' capSizeMs:{} Local:{} Remote:{}",
      models_dir, logs_dir, buffer_ms, local_ != nullptr, remote_ != nullptr);
  // The converters are made before this point, so the callbacks are kept out only while active_
  // changes.
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  active_ = local_.get();
}

// The callbacks aren't stored here. Those set before Initialize has made remote_ are lost, so call
// this after it.
void ConverterEngine::SetCallbacks(const ConverterCallbacks& callbacks) {
  Log().info("ConverterEngine::SetCallbacks");
  if (!local_ && callbacks.pipeline_state)
    Log().warn("ConverterEngine::RegisterPipelineStateCallback: No processors initialized");
  if (!local_ && callbacks.transcript)
    Log().warn("ConverterEngine::RegisterTranscriptCallback: No processors initialized");
  if (remote_) remote_->SetCallbacks(callbacks);  // the others report nothing
}

// ---- Models and conversion -------------------------------------------------------------------------------

IVoiceConverterBase* ConverterEngine::GetProcessor(InferenceType type) const {
  // Null before Initialize, and for Remote when remote inference is disabled. Callers must check.
  return type == InferenceType::Remote ? remote_.get() : local_.get();
}

// A remote converter passes the sound on unchanged while its session opens or closes, which may take seconds.
// A local one can't be used meanwhile.
void ConverterEngine::SwitchTo(IVoiceConverterBase& target, CallbacksShutOut& shut_out,
                               const std::function<void()>& load) {
  // active_ moves before the load, so it stays on the target even when load throws.
  active_ = &target;
  const bool works_meanwhile = target.GetConverterType() == InferenceType::Remote;
  if (works_meanwhile) shut_out.LetIn();
  load();
  // Shuts the callbacks out again, because the caller goes on changing state: LoadModel still has
  // to write the new sample rates.
  if (works_meanwhile) shut_out.ShutOut();
}

void ConverterEngine::LoadModel(const ModelLoadConfig& config) {
  CallbacksShutOut shut_out = ShutOutCallbacks();
  const bool was_enabled = synthesis_enabled_;
  // Synthesis is off during the load and comes back at the end only if it was on before. If the
  // converter is missing or the load throws, the end isn't reached and synthesis stays off.
  if (was_enabled) EnableSynthesis(false);

  const InferenceType type = RemoteSDKWrapper::GetInstance().Resolve(config.model_type);
  const std::string_view product = GetEnumName(config.model_type);
  IVoiceConverterBase* const target = GetProcessor(type);
  if (!target) {
    Log().error("ConverterEngine::LoadModel - {} processor not available for {}", GetEnumName(type), product);
    throw AudioEngineException("Required inference processor not available");
  }
  if (active_ && active_ != target)
    Log().info("ConverterEngine::LoadModel - Switching from {} to {} inference for {}",
               GetEnumName(active_->GetConverterType()), GetEnumName(target->GetConverterType()), product);
  SwitchTo(*target, shut_out, [&] { target->LoadUnifiedModel(config); });
  // Read after the load, so that they belong to the new model. CompleteMicAecSetup builds its
  // pipeline from in_sample_rate_ and has to be called again when that changes.
  in_sample_rate_ = target->GetInputFrequency();
  out_sample_rate_ = target->GetOutputFrequency();
  Log().info(
      "ConverterEngine::LoadModel - {} model loaded on {} processor, _inSampleRate:{} _outSampleRate:{}",
      product, GetEnumName(type), in_sample_rate_, out_sample_rate_);
  if (was_enabled) EnableSynthesis(true);
}

// Unlike LoadModel, this refuses to work on a running pipeline. active_ keeps pointing at the
// converter, which is then without a model.
void ConverterEngine::UnloadModel() {
  FailIfPipelineIsRunning("UnloadModel");
  Log().info("ConverterEngine::UnloadModel");
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  if (active_) active_->UnloadModel();
}

// Opens or closes a session without the strictness of LoadModel: a missing converter or a standard
// exception is only logged, so the caller isn't told. It leaves synthesis_enabled_ and the sample
// rates as they are.
void ConverterEngine::RemoteSynthesis(const ModelLoadConfig& config) {
  Log().info("ConverterEngine::RemoteSynthesis synth_enabled:{} model_type:{}", config.synth_enabled,
             GetEnumName(config.model_type));
  const InferenceType type = RemoteSDKWrapper::GetInstance().Resolve(config.model_type);
  IVoiceConverterBase* const target = GetProcessor(type);
  if (!target) {
    Log().error("ConverterEngine::RemoteSynthesis - {} processor not available", GetEnumName(type));
    return;
  }
  CallbacksShutOut shut_out = ShutOutCallbacks();
  try {
    SwitchTo(*target, shut_out, [&] {
      if (config.synth_enabled) {
        target->LoadUnifiedModel(config);
      } else {
        // Closing goes through SwitchTo as well, so the target becomes the active converter even
        // when it is only being unloaded.
        target->UnloadModel();
      }
    });
  } catch (const std::exception& error) {
    Log().error("ConverterEngine::RemoteSynthesis failed: {}", error.what());
  }
}

void ConverterEngine::EndRemoteSynthesis() {
  Log().info("ConverterEngine::EndRemoteSynthesis");
  // With synth_enabled false, RemoteSynthesis takes its unloading branch, on the converter that
  // Resolve picks for language translation.
  RemoteSynthesis(
      ModelLoadConfig::ForLanguageTranslation(Direction(), buffer_ms_, /*synth_enabled=*/false, {}));
}

void ConverterEngine::EnableSynthesis(bool enabled) {
  Log().info("ConverterEngine::EnableSynthesis {}", enabled);
  synthesis_enabled_ = enabled;
}

std::string ConverterEngine::GetModelMetadata(const std::string& path) const {
  return local_ ? ReadFileMetadata(path) : "{}";
}

// Asks only the active converter. Drops counted by another one before a switch aren't in the
// result.
std::uint32_t ConverterEngine::GetDropCountAndReset() {
  return active_ ? active_->GetDropCountAndReset() : 0;
}

// ---- Sessions on the servers -----------------------------------------------------------------------------

bool ConverterEngine::IsRemoteInference() const {
  const bool remote = active_ && active_->GetConverterType() == InferenceType::Remote;
  Log().info("ConverterEngine::IsRemoteInference {}", remote);
  return remote;
}

bool ConverterEngine::UpdateLanguageConfig(const LanguageTranslationConfig& config) {
  Log().info("ConverterEngine::UpdateLanguageConfig: languageIn={}, languageOut={}, conversationId={}",
             config.language_in, config.language_out, config.conversation_id);
  if (!active_) Log().error("ConverterEngine::UpdateLanguageConfig: No active processor");
  // False means either that there is no active converter or that it didn't take the change; only
  // the first is logged here.
  return active_ && active_->UpdateLanguageConfig(config);
}

void ConverterEngine::SetTalvoMicStatus(bool engaged) {
  Log().info("ConverterEngine::SetTalvoMicStatus: {}", engaged);
  // Goes to remote_ even while another converter is active.
  if (remote_) remote_->SetTalvoMicStatus(engaged);
}

// Here and below, a local converter may stand in for a remote one that couldn't be made.
void ConverterEngine::UpdateRemoteSessionConfig(const ModelLoadConfig& config) {
  // The cast gives null both for an empty remote_ and for a converter of another kind, so one test
  // covers both.
  if (auto* remote = dynamic_cast<VoiceConverterRemote*>(remote_.get()))
    remote->UpdatePendingRemoteConfig(config);
}

void ConverterEngine::RetryDeferredRemoteSessionIfEngaged() {
  if (auto* remote = dynamic_cast<VoiceConverterRemote*>(remote_.get()))
    remote->RetryDeferredRemoteSessionIfEngaged();
}

// ---- Devices and the pipeline ----------------------------------------------------------------------------

void ConverterEngine::FailIfPipelineIsRunning(std::string_view operation) const {
  // Callers run this check before they change anything, so a refused call leaves the engine as it
  // was. The text for UnloadModel reads "UnloadModel- invoked when pipeline is running".
  if (IsPipelineStopped()) return;
  const AudioEngineException refusal(fmt::format("{}- invoked when pipeline is running", operation));
  Log().error("{} errno {}", refusal.what(), refusal.code().value());
  throw refusal;
}

void ConverterEngine::UseInputDevice(const std::string& device_id) {
  FailIfPipelineIsRunning("UseInputDevice");
  Log().info("ConverterEngine::UseInputDevice deviceId:'{}'", device_id);
  const std::lock_guard lock(device_ids_mutex_);
  input_device_id_ = device_id;
}

void ConverterEngine::UseOutputDevice(const std::string& device_id) {
  FailIfPipelineIsRunning("UseOutputDevice");
  Log().info("ConverterEngine::UseOutputDevice deviceId:'{}'", device_id);
  const std::lock_guard lock(device_ids_mutex_);
  output_device_id_ = device_id;
}

std::string ConverterEngine::GetCurrentDevice(bool input) const {
  // Returns a copy made under the lock, so the caller's string stays intact when UseInputDevice or
  // UseOutputDevice changes the id.
  const std::lock_guard lock(device_ids_mutex_);
  return input ? input_device_id_ : output_device_id_;
}

void ConverterEngine::AttachStreams(DeviceStreams streams) {
  FailIfPipelineIsRunning("AttachStreams");
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  // At least 1, even without an input or when the element reports 0 channels. Two channels stay 2.
  input_channels_ = streams.input ? std::max(1, streams.input->GetChannelCount()) : 1;
  // The old streams end up in the parameter, which outlives shut_out. They are therefore destroyed
  // after the callbacks are let in again, and an element that waits for its callback doesn't wait
  // under the guard.
  std::swap(streams_, streams);
}

// Opens no stream and always returns false once the check has passed. state_ stays as it was, and
// any microphone pipeline is dropped.
bool ConverterEngine::Start() {
  FailIfPipelineIsRunning("Start");
  Log().info(
      "ConverterEngine::Start inDevId:'{}' outDevId:'{}' inFramesPerBuf:'{}' outFramesPerBuf:'{}' "
      "IsSynthEnabled:{}",
      GetCurrentDevice(true), GetCurrentDevice(false), AudioUtils::MsToSamples(buffer_ms_, in_sample_rate_),
      AudioUtils::MsToSamples(buffer_ms_, out_sample_rate_), IsSynthesisEnabled());
  Log().warn(
      "ConverterEngine::Start: DEVICE_SUPPORT is disabled; cannot start a device-backed pipeline (isMic={})",
      is_microphone_);
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  mic_pipeline_.reset();
  return false;
}

void ConverterEngine::Stop() {
  Log().info("ConverterEngine::Stop, isMic:{}", is_microphone_);
  // Must come before the guard, since StopStreams may hold no lock. After it no stream callback is
  // left that could be using the pipeline or the gain.
  StopStreams();
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  mic_pipeline_.reset();
  streams_.gain.reset();
}

// Holds no lock: an element waits for its callbacks, and OnStreamError may be one of them.
void ConverterEngine::StopStreams() {
  // Set first, so the state already reads Stopped while StopStream waits for the last callbacks.
  state_ = AudioStreamState::Stopped;
  for (IAudioElement* element : {streams_.input.get(), streams_.output.get()}) {
    // Inside the loop, so that a failing input doesn't keep the output from being stopped.
    try {
      if (element) element->StopStream();
    } catch (const std::exception& error) {
      Log().error("ConverterEngine::Stop failed: {}", error.what());
    }
  }
}

// Only the input element is told. Without one, just the state changes, and the same holds for
// UnPause.
void ConverterEngine::Pause() {
  state_ = AudioStreamState::Paused;
  if (streams_.input) streams_.input->Pause();
}

void ConverterEngine::UnPause() {
  state_ = AudioStreamState::Running;
  if (streams_.input) streams_.input->UnPause();
}

// ---- Echo cancellation -----------------------------------------------------------------------------------

bool ConverterEngine::SetAecAlgorithm(AecAlgorithm algorithm) {
  const bool ok = aec_.SetAlgorithm(algorithm);
  Log().info("ConverterEngine[{}]: AEC algorithm set to {} ({})", LogTag(), GetEnumName(algorithm),
             ok ? "ok" : "FAILED — passthrough");
  return ok;
}

void ConverterEngine::SetAecHardFailureCallback(std::function<void(std::string)> callback) {
  aec_.SetHardFailureCallback(std::move(callback));
}

void ConverterEngine::SetSpeakerReferenceBuffer(std::shared_ptr<SpeakerReferenceBuffer> buffer) {
  // The role decides who gets the buffer: a microphone engine hands it to the echo canceller, a
  // speaker engine keeps it itself.
  if (is_microphone_) {
    aec_.SetSpeakerReferenceBuffer(std::move(buffer));
  } else {
    speaker_reference_ = std::move(buffer);
  }
  Log().info("ConverterEngine[{}]: Speaker reference buffer set", LogTag());
}

// Call it after AttachStreams and LoadModel, which settle the two rates. With a device at 48000
// and a model at 16000 the pipeline gets both numbers; if the device rate is unknown (0), it gets
// 16000 twice. Start and Stop drop the pipeline, so it must be made again after them.
void ConverterEngine::CompleteMicAecSetup() {
  const int device_rate = streams_.input ? streams_.input->GetDeviceSampleRate() : 0;
  auto pipeline = std::make_unique<MicAecPipeline>(aec_, device_rate > 0 ? device_rate : in_sample_rate_,
                                                   in_sample_rate_, buffer_ms_);
  // The new pipeline is built before the guard is taken, and the old one, swapped into the local
  // variable, is freed after the guard is released. The callbacks are shut out only for the swap.
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  mic_pipeline_.swap(pipeline);
}

// Each refusal is only logged, and the result of Start isn't passed on, so a caller can't tell
// from the return whether sound is playing.
void ConverterEngine::StartSpeakerPassthrough(const std::string& output_device_id) {
  constexpr int kRate = AecIntegration::kAecRate;
  if (is_microphone_) {
    Log().warn("ConverterEngine::StartSpeakerPassthrough invoked on mic engine — ignored");
  } else if (IsPipelineStarted()) {
    Log().info("ConverterEngine[spkr]::StartSpeakerPassthrough: pipeline already running, leaving it alone");
  } else if (output_device_id.empty()) {
    Log().warn(
        "ConverterEngine[spkr]::StartSpeakerPassthrough: empty output_device_id — skipping passthrough "
        "start");
  } else {
    Log().info(
        "ConverterEngine[spkr]::StartSpeakerPassthrough: starting passthrough (inSampleRate={} "
        "outSampleRate={} outputDevice='{}')",
        kRate, kRate, output_device_id);
    // Comes before Start, which works with the rates set here. Synthesis, turned off next, isn't
    // turned on again by StopSpeakerPassthrough.
    ActivatePassthrough(kRate);
    EnableSynthesis(false);
    UseOutputDevice(output_device_id);
    UseInputDevice("");
    Start();
  }
}

void ConverterEngine::ActivatePassthrough(int sample_rate) {
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  // This may destroy an earlier passthrough converter that active_ still points to. The guard has
  // to cover both assignments, so that no callback meets the stale pointer.
  passthrough_ = std::make_unique<PassthroughVoiceConverter>(sample_rate, sample_rate);
  active_ = passthrough_.get();
  in_sample_rate_ = out_sample_rate_ = sample_rate;
}

void ConverterEngine::StopSpeakerPassthrough() {
  // passthrough_ also tells whether passthrough was activated, so a call without it leaves a
  // normal pipeline running.
  if (!passthrough_) return;
  Log().info("ConverterEngine[spkr]::StopSpeakerPassthrough");
  Stop();
  const CallbacksShutOut shut_out = ShutOutCallbacks();
  // active_ has to leave the converter before reset destroys it. It goes to local_, whichever
  // converter was active before the passthrough, and the sample rates remain those of the
  // passthrough until the next LoadModel.
  active_ = local_.get();
  passthrough_.reset();
}

}  // namespace talvo
