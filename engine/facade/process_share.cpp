// The first SDK of a process sets up what all share, the last one takes it down.
#include "facade/process_share.h"

#include <signal.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <new>

#include <spdlog/sinks/sink.h>

#include "audio/dump/audio_dump_manager.h"
#include "audio/remote/remote_sdk_wrapper.h"
#include "common/log.h"
#include "common/logs_directory.h"
#include "facade/cloud_sdk_wrapper.h"

namespace talvo {
namespace {

using cloud_interop::CloudSdkWrapper;

// Takes the engine's lines to the cloud half, whose log gives them time, thread and level.
class CloudLogSink final : public spdlog::sinks::sink {
 public:
  void log(const spdlog::details::log_msg& line) override {
    const auto level = std::min(static_cast<int>(line.level), static_cast<int>(spdlog::level::err));
    CloudSdkWrapper::LogMessage(static_cast<xlink::LogLevel>(level),
                                {line.payload.data(), line.payload.size()});
  }
  void flush() override {}
  void set_pattern(const std::string&) override {}
  void set_formatter(std::unique_ptr<spdlog::formatter>) override {}
};

// A connection that breaks must not end the host's program. Hosts that have an answer of their own keep it;
// programs that a host starts get the system's.
void SurviveBrokenConnections() {
  struct sigaction action = {};
  if (sigaction(SIGPIPE, nullptr, &action) != 0 || action.sa_handler != SIG_DFL) return;
  action.sa_handler = [](int) {};
  action.sa_flags = SA_RESTART;
  sigaction(SIGPIPE, &action, nullptr);
}

std::mutex mutex;  // guards the number
int sdks = 0;

}  // namespace

ProcessShare::ProcessShare(const InitParamsBase& params) {
  const std::lock_guard lock(mutex);
  if (sdks == 0) {
    SurviveBrokenConnections();
    SetLogSink(std::make_shared<CloudLogSink>());
    AudioDumpManager::GetInstance().Initialize(LogsDirectory(params), params.env != EnvironmentType::prod);
  }
  ++sdks;  // only now: when the set-up throws, no destructor counts down again
}

ProcessShare::~ProcessShare() {
  const std::lock_guard lock(mutex);
  if (--sdks > 0) return;
  AudioDumpManager::GetInstance().Shutdown();
  try {
    RemoteSDKWrapper::GetInstance().Cleanup();
    SetLogSink(nullptr);
  } catch (const std::bad_alloc&) {  // the cloud half's log drops what still comes
  }
}

}  // namespace talvo
