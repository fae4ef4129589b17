// WebRTC's echo canceller AEC3 with our settings, as it is: mono, and 10 ms at a time.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "common/enums.h"

namespace talvo {

class Aec3Frames {
 public:
  static constexpr bool Supports(int sample_rate) {
    return sample_rate == 16000 || sample_rate == 32000 || sample_rate == 48000;
  }
  static constexpr std::size_t FrameSize(int sample_rate) {
    return static_cast<std::size_t>(sample_rate / 100);
  }

  // The rate must be one that is supported: the library ends the process for any other.
  Aec3Frames(int sample_rate, AecLevel level);
  ~Aec3Frames();

  // Each span is one frame long. `linear_out` may be empty instead; it gets the sound as it is after the
  // estimated echo has been subtracted, and before what remains of the echo is suppressed.
  void ProcessRenderFrame(std::span<const float> frame);
  void ProcessCaptureFrame(std::span<const float> in, std::span<float> out, std::span<float> linear_out);

 private:
  struct Library;
  const std::unique_ptr<Library> library_;
};

}  // namespace talvo
