// A ring between the two sides, read at the output's rate.
#include "audio/converter/passthrough_converter.h"

#include "common/log.h"

namespace talvo {

// The ring holds sound at the input's rate, so its room is reckoned by that rate. The reader
// changes the rate only as sound is taken out.
PassthroughVoiceConverter::PassthroughVoiceConverter(int input_rate, int output_rate)
    : input_rate_(input_rate),
      output_rate_(output_rate),
      ring_(AudioUtils::SamplesIn(kConverterRingMs, input_rate)),
      reader_(input_rate, output_rate) {
  Log().info("PassthroughVoiceConverter: created (inFreq={} outFreq={})", input_rate, output_rate);
}

void PassthroughVoiceConverter::LoadUnifiedModel(const ModelLoadConfig&) {
  Log().warn(
      "PassthroughVoiceConverter::LoadUnifiedModel called — ignored. This converter is passthrough-only by "
      "design.");
}

void PassthroughVoiceConverter::ProcessSamples(bool, std::span<const float> samples) {
  // A block that finds no room counts as one drop, whatever its length. The flag is ignored, since
  // both settings give the original.
  if (!ring_.Push(samples)) ++drops_;
}

bool PassthroughVoiceConverter::GetProcessedSamples(bool, std::span<float> out) {
  return reader_.Read(ring_, out);
}

}  // namespace talvo
