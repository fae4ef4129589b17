// A platform without sound devices, such as Linux. Every factory of this folder is here; a platform
// that has devices brings its own file in place of this one.
#include "audio/devices/audio_element.h"
#include "audio/devices/device_lookup.h"
#include "audio/devices/device_manager.h"
#include "audio/devices/headset_detection_service.h"
#include "audio/devices/screen_lock_detect_service.h"
#include "audio/devices/volume_controller.h"
#include "common/log.h"
#include "samples/audio_engine_exception.h"

namespace talvo {
namespace {

class NoOpVolumeController final : public VolumeController {
 public:
  using VolumeController::VolumeController;

  float getVolume() override { return 1; }
  void setVolume(float) override {}
  // Tells callers that the constant 1 from getVolume is no reading of a real device.
  bool isValid() const override { return false; }
  void setMute(bool) override {}
};

class NoOpScreenLockDetectService final : public IScreenLockDetectService {
 public:
  void Initialize() override {}
};

class NoOpHeadsetDetectionService final : public IHeadsetDetectionService {
 public:
  // False agrees with HasData, which stays false however often lists are offered.
  bool LoadHeadsets(const HeadsetLists&, const std::string&) override { return false; }
  std::optional<AudioDeviceClass> ClassifyDeviceByName(std::string_view) const override {
    return std::nullopt;
  }
  bool HasData() const override { return false; }
};

}  // namespace

std::shared_ptr<IDeviceManager> GetAudioDeviceManager(IDeviceChangeObserver& observer) {
  return std::make_shared<NoOpDeviceManager>(observer);
}

// The error is logged here, so a caller needs only to test for null.
std::unique_ptr<IAudioElement> GetAudioElement(AudioElementType type) {
  Log().error("GetAudioElement: Failed to create AudioElement for {}", GetEnumName(type));
  return nullptr;
}

std::unique_ptr<VolumeController> CreateVolumeController(const std::string& device_name) {
  return std::make_unique<NoOpVolumeController>(device_name);
}

// Both arguments are dropped, so on_change never runs.
std::unique_ptr<IScreenLockDetectService> CreateScreenLockDetectService(Dispatcher&,
                                                                        std::function<void(bool)>) {
  return std::make_unique<NoOpScreenLockDetectService>();
}

std::unique_ptr<IHeadsetDetectionService> CreateHeadsetDetectionService(const std::string&) {
  return std::make_unique<NoOpHeadsetDetectionService>();
}

namespace AudioUtils {

// Throws for every name, the empty one included. GetInputDevice and GetOutputDevice end here too,
// so neither ever returns.
AudioDeviceInfo GetDevice(AudioDeviceType, const std::string&) {
  throw AudioEngineException("Device support is disabled");
}

AudioDeviceInfo GetInputDevice(const std::string& name) {
  return GetDevice(AudioDeviceType::Mic, name);
}

AudioDeviceInfo GetOutputDevice(const std::string& name) {
  return GetDevice(AudioDeviceType::Spk, name);
}

// Only the system's default counts as there. A true result doesn't promise that GetDevice will
// find it.
bool DeviceExist(bool, const std::string& name) {
  return name.empty();
}

std::vector<AudioDeviceInfo> GetDevices(AudioDeviceType) {
  return {};
}

}  // namespace AudioUtils
}  // namespace talvo
