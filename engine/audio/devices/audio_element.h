// One end of a stream: a source that captures from a device, or a sink that plays on one.
//
//   const auto source = GetAudioElement(AudioElementType::RtAudioSource);
//   if (!source) return false;  // the platform has none
//   source->stream_error_callback_ = ...;
//   source->StartStream({.device_id = id, .sample_rate = 16000, .callback = ...});
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "common/enums.h"

namespace talvo {

struct StreamParams {
  std::string device_id;
  std::int32_t sample_rate = 0;
  std::size_t frames_per_buffer = 0;  // 0 leaves it to the element
  // Runs on the element's thread for every block. A source gives `input`, with its channels interleaved. A
  // sink gives `output` to be filled with mono sound, and plays silence when the result is false.
  std::function<bool(std::span<const float> input, std::span<float> output)> callback;
  bool reserved = false;  // always false; no element reads it
};

// Hears what a sink plays, in mono, on the sink's thread.
class IAudioOutputObserver {
 public:
  virtual ~IAudioOutputObserver() = default;

  virtual void OnAudioBuffer(std::span<const float> samples, std::uint32_t sample_rate) = 0;
};

class IAudioElement {
 public:
  explicit IAudioElement(AudioElementType type) : type_(type) {}
  virtual ~IAudioElement() = default;

  virtual AudioStreamError StartStream(StreamParams params) = 0;
  // Returns only when no callback is running any more.
  virtual AudioStreamError StopStream() = 0;
  virtual void UnPause() {}
  virtual void Pause() {}

  virtual int GetChannelCount() const = 0;
  // 0 when the element doesn't know it.
  virtual int GetDeviceSampleRate() const { return 0; }
  // False when the element takes no observers.
  virtual bool AddOutputObserver(std::shared_ptr<IAudioOutputObserver>) { return false; }

  // The owner sets it before the stream starts. It runs on the element's thread.
  std::function<void(AudioElementType, AudioStreamError, const std::string& text)> stream_error_callback_;

 protected:
  const AudioElementType type_;
};

// Null, and an error in the log, for a type that the platform doesn't have. Linux has none.
std::unique_ptr<IAudioElement> GetAudioElement(AudioElementType type);

}  // namespace talvo
