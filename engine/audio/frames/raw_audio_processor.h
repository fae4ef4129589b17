// The audio processor that a host gets for a voice product: a RawAudioConverterEngine, and the account of how
// much sound has gone through it.
#pragma once

#include <memory>

#include "audio/frames/raw_audio_converter_engine.h"
#include "metering/raw_usage.h"
#include "talvo/processor.h"

namespace talvo {

class RawAudioProcessor final : public IAudioProcessor {
 public:
  // Throws like the engine. `usage` may be null.
  RawAudioProcessor(const InitParamsBase& params, const AudioProcessorAttributes& attributes,
                    std::shared_ptr<StreamUsage> usage);
  // Nobody is called back after this. A callback may destroy its own processor.
  ~RawAudioProcessor() override;

  // Sound on the servers counts as used only while they are connected.
  AudioFrame ProcessFrame(const AudioFrame& frame) override;

 private:
  const ModelType model_type_;
  const bool remote_;
  const std::shared_ptr<StreamUsage> usage_;
  RawAudioConverterEngine engine_;
};

}  // namespace talvo
