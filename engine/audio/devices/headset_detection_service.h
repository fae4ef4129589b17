// Recognises headsets by their names, from the vendor's lists of them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "audio/devices/audio_device_info.h"
#include "common/app_config/app_config_data.h"

namespace talvo {

using HeadsetLists = AppConfigData;

class IHeadsetDetectionService {
 public:
  virtual ~IHeadsetDetectionService() = default;

  // The timestamp is that of the user's settings for which the lists were fetched.
  virtual bool LoadHeadsets(const HeadsetLists& lists, const std::string& settings_timestamp) = 0;
  // Nothing for a name that isn't on the lists.
  virtual std::optional<AudioDeviceClass> ClassifyDeviceByName(std::string_view name) const = 0;
  virtual bool HasData() const = 0;
};

// The platform's. That of Linux takes no lists and recognises nothing.
std::unique_ptr<IHeadsetDetectionService> CreateHeadsetDetectionService(const std::string& cache_dir);

}  // namespace talvo
