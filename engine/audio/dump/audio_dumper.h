// The recordings of one stage: a file for each, written half a minute at a time. One thread uses it.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "audio/dump/wav_handler.h"

namespace talvo {

struct AudioDumpParams {
  std::string stage;
  int sample_rate = 0;
  int channels = 0;
  bool incoming = false;  // the other side's sound
};

class AudioDumper {
 public:
  // Each recording has a directory of its own below this one, named by its tag.
  AudioDumper(AudioDumpParams params, std::string directory);
  ~AudioDumper() { Stop(); }

  // Ends the recording before. There is no file until there is sound.
  void Start(const std::string& tag);
  // Ignored between recordings. What can't be written is logged and lost.
  void WriteSamples(std::span<const float> samples);
  void Stop();

 private:
  void FlushToFile();
  bool OpenFile();
  std::string GetStageFilename() const;

  const AudioDumpParams params_;
  const std::string directory_;
  const std::size_t flush_threshold_;  // in samples; 0 for none
  std::string tag_;                    // empty between recordings
  std::vector<float> buffer_;
  std::optional<WavHandler> file_;
};

}  // namespace talvo
