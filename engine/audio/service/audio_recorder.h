// Records a voice from a capture device, in mono at 16 kHz, up to a limit.
//
//   AudioRecorder recorder(GetAudioElement, device_id, 60, [](const std::string& reason) { ... });
//   if (!recorder.Start()) ...
//   recorder.Stop();
//   const std::vector<float> voice = recorder.TakeSamples();
#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "audio/devices/audio_element.h"

namespace talvo {

using AudioElementFactory = std::function<std::unique_ptr<IAudioElement>(AudioElementType)>;

class AudioRecorder {
 public:
  // Tells, on the capture thread and maybe again and again, why recording on is of no use. The owner then
  // stops the recorder, from another thread.
  using ErrorCallback = std::function<void(const std::string& reason)>;

  AudioRecorder(AudioElementFactory create_element, std::string device_id, unsigned max_seconds,
                ErrorCallback on_error);
  ~AudioRecorder() { Stop(); }

  // Begins anew. False when the device can't be opened.
  bool Start();
  // False when it wasn't recording. The samples stay.
  bool Stop();
  // Only while it isn't recording.
  std::vector<float> TakeSamples() { return std::move(samples_); }

 private:
  void OnAudioReceived(std::span<const float> block);
  void OnStreamError(AudioStreamError error, const std::string& message);

  const AudioElementFactory create_element_;
  const std::string device_id_;
  const std::size_t max_samples_;
  const ErrorCallback on_error_;
  std::vector<float> samples_;  // the capture thread's while there is a source
  std::atomic<bool> recording_ = false;
  std::unique_ptr<IAudioElement> source_;
};

}  // namespace talvo
