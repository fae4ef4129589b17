// The first SDK of a process sets up what all share, the last one takes it down.
#include "facade/process_share.h"

#include <signal.h>

#include <mutex>
#include <new>
#include <string_view>

#include "audio/dump/audio_dump_manager.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/log.h"
#include "common/logs_directory.h"
#include "facade/cloud_sdk_wrapper.h"

namespace talvo {
namespace {

using cloud_interop::CloudSdkWrapper;

// Takes the engine's lines to the cloud half, whose log gives them time, thread and level.
void ToCloudLog(LogLevel level, std::string_view line) {
  CloudSdkWrapper::LogMessage(static_cast<xlink::LogLevel>(level), line);
}

// A connection that breaks must not end the host's program. Hosts that have an answer of their own keep it;
// programs that a host starts get the system's.
void SurviveBrokenConnections() {
  struct sigaction action = {};
  if (sigaction(SIGPIPE, nullptr, &action) != 0 || action.sa_handler != SIG_DFL) return;
  action.sa_handler = [](int) {};
  action.sa_flags = SA_RESTART;
  sigaction(SIGPIPE, &action, nullptr);
}

std::mutex sdks_mutex;  // guards the number
int sdks = 0;

}  // namespace

ProcessShare::ProcessShare(const InitParamsBase& params) {
  const std::lock_guard lock(sdks_mutex);
  if (sdks == 0) {
    SurviveBrokenConnections();
    SetLogSink(ToCloudLog);
    AudioDumpManager::GetInstance().Initialize(LogsDirectory(params), params.env != EnvironmentType::prod);
  }
  ++sdks;  // only now: when the set-up throws, no destructor counts down again
}

ProcessShare::~ProcessShare() {
  const std::lock_guard lock(sdks_mutex);
  if (--sdks > 0) return;
  AudioDumpManager::GetInstance().Shutdown();
  try {
    RemoteSDKWrapper::GetInstance().Cleanup();
    SetLogSink(nullptr);
  } catch (const std::bad_alloc&) {  // the cloud half's log drops what still comes
  }
}

}  // namespace talvo
