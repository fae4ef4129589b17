// How long the handlers of audio sessions wait before they believe a change. Only tests set other values.
#pragma once

#include <chrono>

namespace talvo {

struct SessionDelays {
  // Programs open and close their streams in bursts; of such a burst only the last report counts.
  std::chrono::milliseconds debounce{500};
  // A direction that nobody has used for so long is paused.
  std::chrono::milliseconds pause{5000};
  // Echo cancellation that comes back within this time has not been away.
  std::chrono::milliseconds disengage{5000};
};

}  // namespace talvo
