// A session on the servers that convert sound: what to ask for, and the session itself.
#pragma once

#include <memory>

#include "audio/converter/model_load_config.h"
#include "audio/remote/remote_reports.h"
#include "ostrell/remote_sdk.h"

namespace talvo {

enum class SessionRequest {
  kReady,
  kNotYet,      // the name of the model isn't known
  kImpossible,  // logged
};

// Fills in what the servers must know for this configuration, the user's credentials included. Getting those
// may take long.
SessionRequest MakeSessionRequest(const ModelLoadConfig& config, int sample_rate,
                                  remote::AudioParams& request);

// Open as long as the object lives.
class RemoteSession {
 public:
  // Null when the client library isn't running or refuses; that is logged.
  static std::unique_ptr<RemoteSession> Open(remote::AudioParams request,
                                             const std::shared_ptr<RemoteReports>& reports);
  // Waits for a report that is under way, unless it is the report that destroys the session.
  ~RemoteSession();
  RemoteSession(const RemoteSession&) = delete;
  RemoteSession& operator=(const RemoteSession&) = delete;

  remote::IAudioProcessor* operator->() const { return processor_.get(); }
  // Its converter ends with it. A failure to close it is then logged as an error, not as a warning.
  void MarkAsLast() { last_ = true; }

 private:
  RemoteSession(std::shared_ptr<remote::IRemoteSDK> client,
                std::shared_ptr<remote::IAudioProcessor> processor)
      : client_(std::move(client)), processor_(std::move(processor)) {}

  std::shared_ptr<remote::IRemoteSDK> client_;
  std::shared_ptr<remote::IAudioProcessor> processor_;
  bool last_ = false;
};

}  // namespace talvo
