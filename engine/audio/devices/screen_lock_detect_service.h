// Tells when the agent's screen is locked or unlocked.
#pragma once

#include <functional>
#include <memory>

#include "common/dispatcher.h"

namespace talvo {

// What lives as long as the SDK does.
class IService {
 public:
  virtual ~IService() = default;
};

class IScreenLockDetectService : public IService {
 public:
  // Begins to watch.
  virtual void Initialize() = 0;
};

// The platform's service, which reports on the dispatcher's thread. That of Linux never reports.
std::unique_ptr<IScreenLockDetectService> CreateScreenLockDetectService(
    Dispatcher& dispatcher, std::function<void(bool locked)> on_change);

}  // namespace talvo
