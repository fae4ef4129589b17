// What the facade makes of a host's wish for an audio processor (talvo/processor.h), the user's entitlement
// included.
#pragma once

#include <string>

#include "talvo/processor.h"

namespace talvo {

struct AudioProcessorAttributes {
  ProcessorAttributes host;  // as the host gave them; a sampling rate of 0 is whatever the model gives
  ModelType model_type = ModelType::NoiseCancellation;
  std::string feature_key;
  std::string feature_name;
  std::string parent_feature_key;

  // Whether the sound is converted on the servers.
  bool IsRemote() const { return host.audio_attributes.cloud_inferencing && !host.asr_attributes; }
};

}  // namespace talvo
