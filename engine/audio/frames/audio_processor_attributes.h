// What the facade makes of a host's wish for an audio processor (talvo/processor.h), the user's entitlement
// included.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "talvo/processor.h"

namespace talvo {

struct AudioProcessorAttributes {
  ModelType model_type = ModelType::NoiseCancellation;
  std::string model_name;           // of the model on the servers
  std::uint32_t sampling_rate = 0;  // of the host's frames; 0: whatever the model gives
  std::uint16_t channels = 1;
  std::optional<LanguageTranslationConfig> lt_config;
  std::optional<ASRAttributes> asr_attributes;  // it transcribes in place of converting
  bool remote_inference = false;                // on the servers
  bool use_pcm16 = false;
  std::function<void(PipelineState&&)> audio_pipeline_state_notify;
  std::string feature_key;
  std::string feature_name;
  std::string parent_feature_key;
};

}  // namespace talvo
