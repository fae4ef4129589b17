// A dispatcher with a thread that runs it, for the tests of everything that works on one.
#pragma once

#include <thread>

#include "common/dispatcher.h"

namespace talvo {

class RunningDispatcher : public Dispatcher {
 public:
  ~RunningDispatcher() { End(); }

  void End() {
    Stop();
    if (thread_.joinable()) thread_.join();
  }

 private:
  std::thread thread_{[this] { Run(); }};
};

}  // namespace talvo
