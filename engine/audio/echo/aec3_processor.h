// AEC3 for blocks of any length.
//
// Samples wait until they make a frame of 10 ms. Where a block doesn't end with a frame, the output falls
// behind, by less than one frame in all; the places for which nothing is ready yet keep their input.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "audio/echo/aec3_frames.h"
#include "audio/echo/aec_processor.h"

namespace talvo {

class Aec3Processor final : public IAecProcessor {
 public:
  // Valid for one channel at 16, 32 or 48 kHz.
  Aec3Processor(int sample_rate, int channels, AecLevel level);
  ~Aec3Processor() override;

  bool IsValid() const override { return frames_.has_value(); }
  void AnalyzeRender(std::span<const float> samples) override;
  void ProcessCapture(std::span<float> samples) override { ProcessCaptureWithLinear(samples, {}); }
  // `linear_out` is empty or as long as `samples`; Aec3Frames tells what it gets.
  void ProcessCaptureWithLinear(std::span<float> samples, std::span<float> linear_out);

 private:
  const std::size_t frame_size_;
  std::optional<Aec3Frames> frames_;
  // Each holds less than a frame between calls.
  std::vector<float> render_;
  std::vector<float> capture_;
  // Cleaned samples that have not been handed back yet. The two are always of the same length.
  std::vector<float> processed_;
  std::vector<float> linear_;
};

}  // namespace talvo
