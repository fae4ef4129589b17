// What all SDKs of a process share, from the first one's start to the last one's end: the log of the engine
// half, the client of the servers that convert sound, the audio dumps, and the process's answer to SIGPIPE.
#pragma once

#include "talvo/init_params.h"

namespace talvo {

class ProcessShare {
 public:
  // The first SDK's parameters hold for all: its dumps go to its logs, and in production there are none.
  explicit ProcessShare(const InitParamsBase& params);
  ~ProcessShare();
  ProcessShare(const ProcessShare&) = delete;
  ProcessShare& operator=(const ProcessShare&) = delete;
};

}  // namespace talvo
