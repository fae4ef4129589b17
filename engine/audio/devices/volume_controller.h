// The system's volume of one device, from 0 to 1.
#pragma once

#include <memory>
#include <string>
#include <utility>

namespace talvo {

class VolumeController {
 public:
  explicit VolumeController(std::string device_name) : device_name_(std::move(device_name)) {}
  virtual ~VolumeController() = default;

  virtual float getVolume() = 0;
  virtual void setVolume(float volume) = 0;
  // False when the device's volume can't be reached.
  virtual bool isValid() const = 0;
  virtual bool isMuted() { return false; }
  virtual void setMute(bool muted) = 0;

 protected:
  const std::string device_name_;
};

// The platform's. That of Linux is never valid.
std::unique_ptr<VolumeController> CreateVolumeController(const std::string& device_name);

}  // namespace talvo
