// The one place that knows every kind of canceller.
#include "audio/echo/aec_processor.h"

#include "audio/echo/aec3_processor.h"
#include "common/log.h"

namespace talvo {

// Turns a wished algorithm, rate and level into a canceller or into null, which the log lines call
// passthrough. None gives null without a word. Another algorithm than AEC3, a rate that Aec3Frames
// does not support, or a constructor that throws gives null with an error in the log.
std::unique_ptr<IAecProcessor> CreateAecProcessor(AecAlgorithm algorithm, int sample_rate, int channels,
                                                  AecLevel level) {
  if (algorithm == AecAlgorithm::None) return nullptr;
  if (algorithm != AecAlgorithm::AEC3 || !Aec3Frames::Supports(sample_rate)) {
    Log().error("CreateAecProcessor: algorithm {} does not support {}Hz — staying in passthrough",
                GetEnumName(algorithm), sample_rate);
    return nullptr;
  }
  Log().info("CreateAecProcessor: creating AEC3 at {}Hz {}ch level={}", sample_rate, channels,
             GetEnumName(level));
  // What does not derive from std::exception still reaches the caller.
  try {
    return std::make_unique<Aec3Processor>(sample_rate, channels, level);
  } catch (const std::exception& error) {
    Log().error("CreateAecProcessor: AEC3 constructor threw '{}'; returning null (passthrough)",
                error.what());
    return nullptr;
  }
}

}  // namespace talvo
