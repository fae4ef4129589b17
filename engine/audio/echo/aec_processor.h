// What an echo canceller is: it hears what the speaker plays, and takes that out of what the microphone
// captures. One thread uses it at a time, with blocks of any length.
#pragma once

#include <memory>
#include <span>

#include "common/enums.h"

namespace talvo {

class IAecProcessor {
 public:
  virtual ~IAecProcessor() = default;

  // One that is not valid changes nothing.
  virtual bool IsValid() const = 0;
  // The other side's voice.
  virtual void AnalyzeRender(std::span<const float> samples) = 0;
  // The microphone's sound, cleaned in place.
  virtual void ProcessCapture(std::span<float> samples) = 0;
};

// Null for the algorithm None; also, with an error in the log, for one that can't be made at this rate.
std::unique_ptr<IAecProcessor> CreateAecProcessor(AecAlgorithm algorithm, int sample_rate, int channels,
                                                  AecLevel level);

}  // namespace talvo
