// What does the work of the AudioDumpManager, whose operations these are.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace talvo {

// The operations of a recorder, and an implementation of them that records nothing, so that a
// caller can go through one pointer without asking whether recording is enabled.
class IAudioDumpBackend {
 public:
  // Virtual because the manager owns the recording backend through a pointer to this interface.
  virtual ~IAudioDumpBackend() = default;

  virtual void Initialize(const std::string& directory) = 0;
  virtual void ProcessAudio(std::string_view stage, std::span<const float> samples, int sample_rate,
                            int channels, bool incoming) = 0;
  virtual void StartAll() = 0;
  virtual void StopAll() = 0;
  virtual void Shutdown() = 0;
};

class NoopAudioDumpBackend final : public IAudioDumpBackend {
 public:
  void Initialize(const std::string& directory) override;
  void ProcessAudio(std::string_view, std::span<const float>, int, int, bool) override {}
  void StartAll() override {}
  void StopAll() override {}
  void Shutdown() override {}
};

}  // namespace talvo
