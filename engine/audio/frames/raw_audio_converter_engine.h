// Converts a host's frames on the host's own thread: the way of the sound behind every audio processor.
//
//   host's frame -> RawAudioSource -> converter -> RawAudioSink -> frame for the host
//
// The converter needs a while, so what comes out is older than what went in, and the first frames come back
// empty. A host that feeds frames faster than they last loses sound: the converter's rings are short.
//
// An engine is complete when its constructor returns. One thread converts at a time; others wait their turn.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "audio/frames/audio_processor_attributes.h"
#include "audio/frames/raw_audio_stream.h"
#include "audio/remote/voice_converter_factory.h"
#include "talvo/init_params.h"

namespace talvo {

class RawAudioConverterEngine {
 public:
  using ConverterFactory = std::function<decltype(GetVoiceConverter)>;

  // Throws when there is no model for these attributes or it can't be loaded or used at the host's rate.
  RawAudioConverterEngine(const InitParamsBase& params, const AudioProcessorAttributes& attributes,
                          const ConverterFactory& make_converter = GetVoiceConverter);
  // Waits for a frame that is being converted.
  ~RawAudioConverterEngine();

  // The result lasts until the next call. Nothing in here allocates once frames of the usual length have
  // passed, and nothing logs but failures.
  AudioFrame ProcessFrame(const AudioFrame& frame);

  // Of the connection to the servers; UNKNOWN without one.
  PipelineState GetPipelineState() const { return *pipeline_state_; }
  std::uint32_t GetFrameRate() const { return format_.sample_rate; }

 private:
  void ConnectReports(const AudioProcessorAttributes& attributes);
  bool ProcessRawInSamples(const AudioFrame& frame);
  std::optional<AudioFrame> ProcessRawOutSamples(std::size_t frame_count);

  std::mutex mutex_;
  const std::shared_ptr<std::atomic<PipelineState>> pipeline_state_;  // also written after the engine's end
  const std::unique_ptr<IVoiceConverterBase> converter_;
  FrameFormat format_;
  std::optional<RawAudioSource> source_;
  std::optional<RawAudioSink> sink_;
  // Each side logs only its first exception: the next frames will fail too, and this is the audio thread.
  bool input_failed_ = false;
  bool output_failed_ = false;
};

}  // namespace talvo
