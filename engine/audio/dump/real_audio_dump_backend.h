// The backend that records. Audio threads copy their blocks and post them; a thread of its own writes them.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "audio/dump/audio_dump_backend.h"
#include "audio/dump/audio_dumper.h"
#include "common/dispatcher.h"
#include "common/threads.h"
#include "samples/audio_buffer_pool.h"

namespace talvo {

class RealAudioDumpBackend final : public IAudioDumpBackend {
 public:
  ~RealAudioDumpBackend() override { Shutdown(); }

  // Once, before all else.
  void Initialize(const std::string& directory) override;
  void ProcessAudio(std::string_view stage, std::span<const float> samples, int sample_rate, int channels,
                    bool incoming) override;
  void StartAll() override;
  void StopAll() override;
  void Shutdown() override;

 private:
  std::string NextTag();

  // On the dump thread.
  void StartDumpers(const std::string& tag);
  void StopDumpers();
  AudioDumper& GetDumper(const AudioDumpParams& params);

  std::string directory_;
  std::shared_ptr<pipeline::AudioBufferPool> pool_;
  std::atomic<bool> started_ = false;

  std::mutex start_mutex_;  // keeps the flag and the order of the posted starts and stops in step
  std::int64_t last_tag_ = 0;

  // The dump thread's own.
  std::string tag_;  // empty between recordings
  std::unordered_map<std::string, AudioDumper> dumpers_;

  Dispatcher dispatcher_;
  std::optional<Thread> thread_;
};

}  // namespace talvo
