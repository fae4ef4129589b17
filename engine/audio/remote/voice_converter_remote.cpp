// In two parts: sessions, which may take long, and sound, which may not.
#include "audio/remote/voice_converter_remote.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "audio/remote/remote_sdk_wrapper.h"
#include "common/log.h"

namespace talvo {
namespace {

// Sends sound through a session on the servers and buffers what comes back. LoadUnifiedModel
// prepares the output and opens the session, at once or, for a deferred config, when the
// microphone is engaged; then ProcessSamples fills the output and GetProcessedSamples empties it.
// session_mutex_ orders the slow work on sessions, and sound_mutex_ guards what the sound needs;
// where both are held, session_mutex_ comes first. session_ changes just in ReplaceSession, with
// both locks held, so either lock is enough to read it.
constexpr int kOutputBlocks = 6;  // that the output holds, and no less than kConverterRingMs

std::unique_ptr<AudioCrossfadeMixer> MakeMixer(const ModelLoadConfig& config, int sample_rate) {
  if (!config.synth_enabled || !config.language_config || !config.language_config->crossfade) return nullptr;
  return std::make_unique<AudioCrossfadeMixer>(
      AudioCrossfadeMixerConfig{*config.language_config->crossfade, sample_rate});
}

// With synth_enabled but no model_config, a product other than translation isn't deferred:
// OpenSession finds the request impossible and LoadUnifiedModel throws.
bool ShouldDeferRemoteSession(const ModelLoadConfig& config) {
  return config.synth_enabled && config.model_config && config.model_type != ModelType::LanguageTranslation;
}

}  // namespace

VoiceConverterRemote::VoiceConverterRemote(DeviceType device, std::string base_dir, std::uint32_t sample_rate)
    : device_(device),
      base_dir_(std::move(base_dir)),
      sample_rate_(sample_rate == 0 ? RemoteSDKWrapper::GetInstance().GetDeviceConfig(device).sample_rate
                                    : static_cast<int>(sample_rate)),
      reports_(std::make_shared<RemoteReports>(device)) {
  Log().info("VoiceConverterRemote: Created for {} device - sample_rate: {}", GetEnumName(device),
             sample_rate_);
}

VoiceConverterRemote::~VoiceConverterRemote() {
  {
    const std::lock_guard lock(session_mutex_);
    if (session_) session_->MarkAsLast();
    ReplaceSession(nullptr);
  }
  // Comes after the session is closed, which waits for a report under way unless that report is
  // destroying the converter. A report that comes later finds no callbacks.
  reports_->SetCallbacks({});
}

// ---- Sessions --------------------------------------------------------------------------------------------

void VoiceConverterRemote::LoadUnifiedModel(const ModelLoadConfig& config) {
  Log().info(
      "VoiceConverterRemote: LoadUnifiedModel - model_type: {}, proc_buf_ms: {}, device_type: {}, "
      "synth_enabled: {}",
      GetEnumName(config.model_type), config.proc_buf_ms, GetEnumName(config.device_type),
      config.synth_enabled);
  ReplaceSound(config.proc_buf_ms, MakeMixer(config, sample_rate_));
  if (config.synth_enabled && !RemoteSDKWrapper::GetInstance().Initialize(base_dir_))
    throw std::runtime_error("VoiceConverterRemote: Failed to initialize RemoteSDK");

  const bool waits_for_microphone = ShouldDeferRemoteSession(config);
  {
    const std::lock_guard lock(session_mutex_);
    ReplaceSession(nullptr);
    pending_config_.reset();
    if (waits_for_microphone) {
      pending_config_ = config;
    } else if (config.synth_enabled && !OpenSession(config)) {
      throw std::runtime_error("VoiceConverterRemote: Failed to create audio processor");
    }
  }
  // Called after the lock is released, because it takes session_mutex_ itself. If the microphone
  // is already engaged, the session opens now, and a failure goes to the callbacks, where the
  // branch above throws.
  if (waits_for_microphone) RetryDeferredRemoteSessionIfEngaged();
}

void VoiceConverterRemote::UnloadModel() {
  Log().info("VoiceConverterRemote: UnloadModel");
  {
    const std::lock_guard lock(session_mutex_);
    pending_config_.reset();
    ReplaceSession(nullptr);
  }
  const std::lock_guard lock(sound_mutex_);
  mixer_.reset();
  output_.Clear();
}

void VoiceConverterRemote::SetTalvoMicStatus(bool engaged) {
  Log().info("VoiceConverterRemote::SetTalvoMicStatus: {}", engaged);
  {
    const std::lock_guard lock(session_mutex_);
    mic_engaged_ = engaged;
    // Without a pending_config_, as after loading a translation, the session stays open when the
    // microphone is released.
    if (!engaged && pending_config_) ReplaceSession(nullptr);
  }
  RetryDeferredRemoteSessionIfEngaged();
}

void VoiceConverterRemote::UpdatePendingRemoteConfig(const ModelLoadConfig& config) {
  {
    const std::lock_guard lock(session_mutex_);
    pending_config_ = config;
  }
  RetryDeferredRemoteSessionIfEngaged();
}

void VoiceConverterRemote::RetryDeferredRemoteSessionIfEngaged() {
  bool failed = false;
  {
    const std::lock_guard lock(session_mutex_);
    failed = !OpenPendingSession();
  }
  // Called without session_mutex_, so that a callback may call the converter again without locking
  // that mutex twice.
  if (failed) reports_->ReportFailure();
}

// Needs session_mutex_. True also when there is nothing to open, so the caller reports real
// failures alone. pending_config_ stays after a success: engage, release and engage again opens a
// session, closes it and opens another from the same config.
bool VoiceConverterRemote::OpenPendingSession() {
  if (!mic_engaged_ || !pending_config_ || !pending_config_->synth_enabled) return true;
  ReplaceSession(nullptr);
  return OpenSession(*pending_config_);
}

bool VoiceConverterRemote::OpenSession(const ModelLoadConfig& config) {
  remote::AudioParams request;
  const SessionRequest state = MakeSessionRequest(config, sample_rate_, request);
  // kNotYet counts as success, since the model's key can still come with
  // UpdatePendingRemoteConfig, which tries again. An empty ml_model_key thus gives true with no
  // session; a key without an endpoint gives false.
  if (state != SessionRequest::kReady) return state == SessionRequest::kNotYet;
  std::unique_ptr<RemoteSession> session = RemoteSession::Open(std::move(request), reports_);
  const bool opened = session != nullptr;
  ReplaceSession(std::move(session));
  return opened;
}

void VoiceConverterRemote::ReplaceSession(std::unique_ptr<RemoteSession> session) {
  const std::lock_guard lock(sound_mutex_);
  session_.swap(session);  // the old one ends with the function, after the lock
}

bool VoiceConverterRemote::UpdateLanguageConfig(const LanguageTranslationConfig& config) {
  Log().info("VoiceConverterRemote::UpdateLanguageConfig: languageIn={}, languageOut={}, conversationId={}",
             config.language_in, config.language_out, config.conversation_id);
  const std::lock_guard lock(session_mutex_);
  if (!session_) {
    Log().error("VoiceConverterRemote::UpdateLanguageConfig: No audio processor available");
    return false;
  }
  return (*session_)->UpdateLanguageConfig({.language_in = config.language_in,
                                            .language_out = config.language_out,
                                            .conversation_id = config.conversation_id}) == 0;
}

// ---- Sound -----------------------------------------------------------------------------------------------

void VoiceConverterRemote::ReplaceSound(int block_ms, std::unique_ptr<AudioCrossfadeMixer> mixer) {
  // Six blocks of 20 ms make 120 ms; if kConverterRingMs is longer, it is used instead.
  const int output_ms = std::max(block_ms * kOutputBlocks, kConverterRingMs);
  CircularBuffer<float> output(AudioUtils::SamplesIn(output_ms, sample_rate_));
  const std::lock_guard lock(sound_mutex_);
  // The new buffer is built before the lock and the old one is freed after it, so the sound waits
  // just for two swaps.
  std::swap(output_, output);
  std::swap(mixer_, mixer);
}

void VoiceConverterRemote::ProcessSamples(bool synth_enabled, std::span<const float> samples) {
  const std::lock_guard lock(sound_mutex_);
  const bool convert = synth_enabled && session_;
  if (!mixer_) {
    output_.Write(convert ? Convert(samples) : samples);
    return;
  }
  mixer_->PushStream2(samples);
  constexpr int kConnected = static_cast<int>(remote::ProcessorState::Connected);
  // The original has gone to the mixer in any case; converted sound joins it only while the
  // session is connected. Without a mixer, output_ gets one or the other, and the state isn't
  // asked.
  if (convert && (*session_)->GetState() == kConnected) mixer_->PushStream1(Convert(samples));
}

// Needs sound_mutex_ and a session. The result points into out_block_, so it must be used before
// the next call overwrites it.
std::span<const float> VoiceConverterRemote::Convert(std::span<const float> samples) {
  in_block_.assign(samples.begin(), samples.end());
  out_block_.clear();
  (*session_)->Process(in_block_, out_block_);
  return out_block_;
}

// The flag is ignored: whether there is a mixer decides where to read, the same test by which
// ProcessSamples chose where to write.
bool VoiceConverterRemote::GetProcessedSamples(bool, std::span<float> out) {
  const std::lock_guard lock(sound_mutex_);
  return mixer_ ? mixer_->GetMixed(out) : output_.Read(out);
}

}  // namespace talvo
