// Counts each frame, and has it converted.
#include "audio/frames/raw_audio_processor.h"

#include <utility>

namespace talvo {

// Adds each frame with samples to the stream's usage, then lets the engine convert it. Counting
// comes first and uses the host's rate, so a frame that comes back as silence counts too. The
// destructor marks the usage as ended before the engine is destroyed.
RawAudioProcessor::RawAudioProcessor(const InitParamsBase& params, const AudioProcessorAttributes& attributes,
                                     std::shared_ptr<StreamUsage> usage)
    : model_type_(attributes.model_type),
      remote_(attributes.IsRemote()),
      usage_(std::move(usage)),
      engine_(params, attributes) {}

RawAudioProcessor::~RawAudioProcessor() {
  if (usage_) usage_->ended = true;
}

AudioFrame RawAudioProcessor::ProcessFrame(const AudioFrame& frame) {
  if (!frame.samples || frame.frame_count == 0) return {};
  // Local sound counts without a look at the pipeline state, which stays UNKNOWN there.
  if (usage_ && (!remote_ || engine_.GetPipelineState() == PipelineState::RUNNING))
    usage_->Add(model_type_, static_cast<std::uint32_t>(frame.frame_count), engine_.GetFrameRate());
  return engine_.ProcessFrame(frame);
}

}  // namespace talvo
