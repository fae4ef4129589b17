// The engine's log. Each line begins with the class and method that it comes from:
//
//   Log().warn("ModelDiscovery::FetchModels: No valid models found in directory: {}", directory);
//
// Lines say what happened, never what was said on a call or a secret. Include this header in .cpp files only:
// it is heavy.
#pragma once

#include <spdlog/logger.h>

namespace talvo {

// Any thread may use it, until the very end of the process. It passes on the lines of every level: the sink
// decides. So even a debug line is formatted and takes a lock, and has no place on the audio path.
spdlog::logger& Log();

// Takes the lines from now on. Without a sink they go to standard error if they are warnings or worse:
// standard output is the host's.
void SetLogSink(spdlog::sink_ptr sink);

}  // namespace talvo
