// Has one direction's sound converted by a session on the vendor's servers.
//
// Each block goes to the session and comes back on the audio thread, through the client library. While no
// session is open the sound passes unchanged. Translated speech can be laid over the speaker's own voice.
//
// A translation session opens when it is loaded, and loading throws when it can't. The session of any other
// product opens as soon as the configuration, the name of the model and an engaged microphone have come
// together; when that fails, the pipeline-state callback gets NOT_RUNNING, and the next engagement or
// configuration tries again.
//
// A pushed block longer than 300 ms, or 600 ms for accent translation, never fits and is always dropped.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "audio/converter/voice_converter.h"
#include "audio/remote/remote_reports.h"
#include "audio/remote/remote_session.h"
#include "samples/crossfade_mixer.h"
#include "samples/ring.h"

namespace talvo {

class VoiceConverterRemote final : public IVoiceConverterBase {
 public:
  // Sound goes in and comes out at this rate, 48 kHz when it is 0. The client library logs below the
  // directory.
  VoiceConverterRemote(DeviceType device, std::string base_dir, std::uint32_t sample_rate);
  // Closes the session. Nobody is called back after this, unless a callback itself destroys the converter.
  ~VoiceConverterRemote() override;

  void LoadUnifiedModel(const ModelLoadConfig& config) override;
  void UnloadModel() override;
  void ProcessSamples(bool synth_enabled, std::span<const float> samples) override;
  bool GetProcessedSamples(bool synth_enabled, std::span<float> out) override;
  int GetInputFrequency() override { return sample_rate_; }
  int GetOutputFrequency() override { return sample_rate_; }
  InferenceType GetConverterType() const override { return InferenceType::Remote; }

  void SetCallbacks(ConverterCallbacks callbacks) override { reports_->SetCallbacks(std::move(callbacks)); }
  bool UpdateLanguageConfig(const LanguageTranslationConfig& config) override;
  void SetTalvoMicStatus(bool engaged) override;

  // Takes the place of what was loaded, for example when the name of the model has become known.
  void UpdatePendingRemoteConfig(const ModelLoadConfig& config);
  // Opens the session again, if the microphone is engaged.
  void RetryDeferredRemoteSessionIfEngaged();

 private:
  // These need session_mutex_. Opening gives false when it fails, not when it isn't time yet.
  bool OpenPendingSession();
  bool OpenSession(const ModelLoadConfig& config);
  void ReplaceSession(std::unique_ptr<RemoteSession> session);

  void ReplaceSound(int block_ms, std::unique_ptr<AudioCrossfadeMixer> mixer);
  std::span<const float> Convert(std::span<const float> samples);

  const DeviceType device_;
  const std::string base_dir_;
  const int sample_rate_;
  const std::shared_ptr<RemoteReports> reports_;

  // Held while a session opens or closes, which may take long. The audio thread never takes it.
  std::mutex session_mutex_;
  std::optional<ModelLoadConfig> pending_config_;  // of a voice product; stays while its session is open
  bool mic_engaged_ = false;

  // Held by the audio thread for a block and by everyone else for moments.
  std::mutex sound_mutex_;
  std::unique_ptr<RemoteSession> session_;  // changes only with session_mutex_ held too
  CircularBuffer<float> output_;
  std::unique_ptr<AudioCrossfadeMixer> mixer_;  // takes the place of output_
  std::vector<float> in_block_, out_block_;
};

}  // namespace talvo
