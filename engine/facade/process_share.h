// What all SDKs of a process share, from the first one's start to the last one's end: the log of the engine
// half, the client of the servers that convert sound, and the process's answer to SIGPIPE.
#pragma once

namespace talvo {

class ProcessShare {
 public:
  ProcessShare();
  ~ProcessShare();
  ProcessShare(const ProcessShare&) = delete;
  ProcessShare& operator=(const ProcessShare&) = delete;
};

}  // namespace talvo
