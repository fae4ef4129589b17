// Records the sound at chosen stages of its way into WAV files, to find out where it goes wrong. It serves
// the SDK's own devices, which no host can reach on Linux.
//
//   AudioDumpManager& dumps = AudioDumpManager::GetInstance();
//   dumps.Initialize(logs_dir, true);
//   dumps.StartAll();
//   dumps.ProcessAudio("mic_processed", block, 16000, 1, false);  // on an audio thread
//   dumps.StopAll();  // LOGS/TAG/mic_processed_outgoing_16000Hz_1ch_TAG.wav is complete
//
// TAG is the second since 1970 in which the recording began, or the next that is free. The files hold what was
// said, so a production SDK never enables them.
//
// There is one manager per process, which all its SDKs share. Any thread may start, stop and hand in sound;
// Initialize and Shutdown need all of that at rest.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "audio/dump/audio_dump_backend.h"

namespace talvo {

class AudioDumpManager {
 public:
  static AudioDumpManager& GetInstance();

  // Unless it is enabled, nothing is ever recorded.
  void Initialize(const std::string& directory, bool enabled);
  // Ends a recording and the dump thread, and disables the manager.
  void Shutdown();

  // Begins a new set of files. A recording that runs is ended first.
  void StartAll() { backend_->StartAll(); }
  // Returns when the files are complete.
  void StopAll() { backend_->StopAll(); }

  // Costs nothing between recordings, and a copy during one. A stage keeps the rate, channels and direction of
  // its first block; `incoming` is the sound of the other side. Failures are only logged.
  void ProcessAudio(std::string_view stage, std::span<const float> samples, int sample_rate, int channels,
                    bool incoming) {
    backend_->ProcessAudio(stage, samples, sample_rate, channels, incoming);
  }

 private:
  AudioDumpManager() = default;

  NoopAudioDumpBackend noop_;
  std::unique_ptr<IAudioDumpBackend> real_;
  IAudioDumpBackend* backend_ = &noop_;
};

}  // namespace talvo
