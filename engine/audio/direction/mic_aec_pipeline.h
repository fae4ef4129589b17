// Takes the microphone's sound from the device's rate to the model's. While echo cancellation is enabled, the
// way leads through the canceller at its own rate.
#pragma once

#include <span>

#include "audio/echo/aec_integration.h"
#include "samples/audio_utils.h"
#include "samples/rate_converter.h"

namespace talvo {

class MicAecPipeline {
 public:
  // Makes room for blocks of `buffer_ms`. The canceller outlives the pipeline.
  MicAecPipeline(AecIntegration& aec, int device_rate, int model_rate, int buffer_ms);

  // Mono in and out. The result is valid until the next call, and no longer than `captured` is.
  std::span<const float> RunMicAecPipeline(std::span<const float> captured);
  int DeviceRate() const { return device_rate_; }

 private:
  AecIntegration& aec_;
  const int device_rate_;
  RateConverter device_to_aec_;
  RateConverter aec_to_model_;
  RateConverter device_to_model_;
  Scratch cancelled_;
};

}  // namespace talvo
