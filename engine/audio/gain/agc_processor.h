// Automatic gain control: keeps the agent's voice loud enough, and from clipping, by turning the system's
// volume of the microphone. The samples themselves are only looked at. It serves the SDK's own devices, which
// no host can reach on Linux.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <utility>

#include "audio/devices/volume_controller.h"

namespace talvo {

class IAGCProcessor {
 public:
  virtual ~IAGCProcessor() = default;

  // For every captured block, from one thread at a time. Interleaved channels count as one row of samples. It
  // may log and allocate.
  virtual void ProcessAudio(std::span<const float> samples) = 0;

 protected:
  IAGCProcessor(std::string device_name, int sample_rate, int channels,
                std::unique_ptr<VolumeController> volume_controller)
      : device_name_(std::move(device_name)),
        sample_rate_(sample_rate),
        channels_(channels),
        volume_controller_(std::move(volume_controller)) {}

  const std::string device_name_;
  const int sample_rate_;
  const int channels_;
  const std::unique_ptr<VolumeController> volume_controller_;
};

// With the platform's volume control of that device.
std::unique_ptr<IAGCProcessor> CreateAGCProcessor(const std::string& device_name, int sample_rate,
                                                  int channels);

}  // namespace talvo
