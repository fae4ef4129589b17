// Opens a source, and keeps what it delivers.
#include "audio/service/audio_recorder.h"

#include "common/log.h"

namespace talvo {
namespace {

// Start opens a source from the factory, whose callback appends each block to samples_ until the
// limit is reached; Stop closes the source and leaves the samples to be taken. samples_ has no
// lock: it belongs to the capture thread while the source runs, and may be touched by others only
// before and after. recording_ decides whether there is something to stop and whether stream
// errors count.
constexpr std::size_t kSampleRate = 16000;
constexpr std::size_t kSamplesPerLogLine = 2 * kSampleRate;

}  // namespace

AudioRecorder::AudioRecorder(AudioElementFactory create_element, std::string device_id, unsigned max_seconds,
                             ErrorCallback on_error)
    : create_element_(std::move(create_element)),
      device_id_(std::move(device_id)),
      max_samples_(max_seconds * kSampleRate),
      on_error_(std::move(on_error)) {
  // Room for the full length up front, 960000 samples for 60 seconds, spares the capture thread
  // from reallocating on the way.
  samples_.reserve(max_samples_);
}

bool AudioRecorder::Start() {
  // A running source has to be gone before samples_ is cleared, as its thread still writes there.
  Stop();
  Log().info("AudioRecorder::Start() device: {}", device_id_);
  samples_.clear();
  source_ = create_element_(AudioElementType::RtAudioSource);
  if (!source_) {
    Log().error("AudioRecorder::Start() failed: RtAudio source unavailable");
    return false;
  }
  source_->stream_error_callback_ = [this](AudioElementType, AudioStreamError error,
                                           const std::string& message) { OnStreamError(error, message); };
  const auto receive = [this](std::span<const float> input, std::span<float>) {
    OnAudioReceived(input);
    return false;
  };
  const AudioStreamError error =
      source_->StartStream({.device_id = device_id_, .sample_rate = kSampleRate, .callback = receive});
  if (error != AudioStreamError::NoError) {
    Log().error("AudioRecorder::Start() failed: {}", GetEnumName(error));
    source_.reset();
    return false;
  }
  // Set only once the stream is open. Errors before that are ignored by OnStreamError, and the
  // caller learns of them from the return value.
  recording_ = true;
  Log().info("AudioRecorder::Start() Success");
  return true;
}

bool AudioRecorder::Stop() {
  // The exchange lets only one of several callers go on to close the source.
  if (!recording_.exchange(false)) return false;
  Log().info("AudioRecorder::Stop() device: {}", device_id_);
  source_->StopStream();
  source_.reset();
  return true;
}

// Blocks are taken whole, so the last one may pass the limit.
void AudioRecorder::OnAudioReceived(std::span<const float> block) {
  // Logs only when the total is an exact multiple of 32000: every 100 blocks of 320 samples, but
  // every 200 blocks of 480.
  if (samples_.size() % kSamplesPerLogLine == 0) Log().info("Samples Recorded: {}", samples_.size());
  if (samples_.size() < max_samples_) {
    samples_.insert(samples_.end(), block.begin(), block.end());
  } else if (on_error_) {
    on_error_("Max samples captured");
  }
}

void AudioRecorder::OnStreamError(AudioStreamError error, const std::string& message) {
  if (!recording_) return;
  Log().error("AudioRecorder error: {} - '{}'", GetEnumName(error), message);
  // Other errors are logged and recording goes on. A lost device also discards what was recorded.
  if (error != AudioStreamError::DeviceDisconnected) return;
  samples_.clear();
  if (on_error_) on_error_("Device Disconnected");
}

}  // namespace talvo
