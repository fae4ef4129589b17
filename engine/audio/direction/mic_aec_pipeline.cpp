// Both ways are prepared at once, because cancellation is switched on and off in the middle of a stream.
#include "audio/direction/mic_aec_pipeline.h"

#include "common/log.h"

namespace talvo {

// Brings captured blocks to the model's rate by one of two ways, chosen anew for each block:
// straight there, or through the canceller with a conversion before and after it. The constructor
// reserves room along both ways.
MicAecPipeline::MicAecPipeline(AecIntegration& aec, int device_rate, int model_rate, int buffer_ms)
    : aec_(aec),
      device_rate_(device_rate),
      device_to_aec_(device_rate, AecIntegration::kAecRate),
      aec_to_model_(AecIntegration::kAecRate, model_rate),
      device_to_model_(device_rate, model_rate) {
  const auto device_frames = AudioUtils::SamplesIn(buffer_ms, device_rate);
  const std::size_t aec_frames = device_to_aec_.Reserve(device_frames);
  // Sized by what the first conversion can yield, since that is what this converter is fed.
  const std::size_t model_frames_aec = aec_to_model_.Reserve(aec_frames);
  const std::size_t model_frames_direct = device_to_model_.Reserve(device_frames);
  cancelled_.Take(aec_frames);
  Log().info(
      "ConverterEngine[mic]: AEC setup complete deviceRate={} aecRate={} modelRate={} deviceFrames={} "
      "framesAt48k={} framesAtModelAec={} framesAtModelDirect={}",
      device_rate, AecIntegration::kAecRate, model_rate, device_frames, aec_frames, model_frames_aec,
      model_frames_direct);
}

std::span<const float> MicAecPipeline::RunMicAecPipeline(std::span<const float> captured) {
  if (!aec_.IsEnabled()) return device_to_model_.Convert(captured);
  const std::span<const float> with_echo = device_to_aec_.Convert(captured);
  // The canceller gets an output exactly as long as its input, whatever the conversion yielded for
  // this block.
  const std::span<float> cancelled = cancelled_.Take(with_echo.size());
  aec_.Process(with_echo, cancelled);
  return aec_to_model_.Convert(cancelled);
}

}  // namespace talvo
