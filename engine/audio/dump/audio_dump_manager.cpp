// Chooses between the two backends.
#include "audio/dump/audio_dump_manager.h"

#include "audio/dump/real_audio_dump_backend.h"
#include "common/log.h"

namespace talvo {

void NoopAudioDumpBackend::Initialize(const std::string&) {
  Log().info("NoopAudioBackend::Initialize");
}

AudioDumpManager& AudioDumpManager::GetInstance() {
  // Never destroyed: an SDK in a global variable of the host ends after this library's own.
  static auto& instance = *new AudioDumpManager;
  return instance;
}

void AudioDumpManager::Initialize(const std::string& directory, bool enabled) {
  Shutdown();
  if (enabled) real_ = std::make_unique<RealAudioDumpBackend>();
  IAudioDumpBackend& backend = enabled ? *real_ : noop_;
  backend.Initialize(directory);
  backend_ = &backend;
}

void AudioDumpManager::Shutdown() {
  backend_ = &noop_;
  real_.reset();
}

}  // namespace talvo
