// Starts and stops speech intelligence, which the vendor's services call QSI. It waits until the three models
// are selected, leaves a working controller alone while a call runs, and loads on a thread of its own, so
// that the SDK thread goes on.
//
//   speech.InitializeSpeechIntelligence(/*enable=*/true, config);  // on_qsi_readiness gets false, later true
//   speech.SetQSIContext(call_id);
//   speech.SetQSIContext("");  // the call's last transcripts, then on_qsi_drain
//
// It is used on the SDK thread, but for RequestStop().
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "common/threads.h"
#include "control/models/directions.h"
#include "control/models/model_switch_state.h"
#include "pipeline/controller/qsi_controller.h"

namespace talvo::control {

class SpeechIntelligence {
 public:
  SpeechIntelligence(const EngineCallbacks& callbacks, const Catalogue& model_discovery,
                     const ModelSwitchState& model_switch_state);
  // Waits for a load that has begun.
  ~SpeechIntelligence();

  // A request that comes during a load is only remembered, for the next one to use. Switching off waits for
  // such a load, and for the last transcripts of a call.
  void InitializeSpeechIntelligence(bool enable, const QsiRuntimeConfig& config);
  bool IsQsiReady() const { return qsi_enabled_ && qsi_controller_.IsInitialized(); }
  void WaitForQsiAsyncInitIfRunning() { qsi_init_thread_.reset(); }
  // For the SDK's end, from any thread, and final: nothing waits for a call's last transcripts any more.
  void RequestStop() { qsi_controller_.Abandon(); }

  // A call's id begins it, an empty text ends it.
  void SetQSIContext(const std::string& context) { qsi_controller_.SetQSIContext(context); }
  void EnterVadListenMode() { qsi_controller_.EnterVadListenMode(); }

  // ---- For the choice of models. With speech intelligence off, none of these starts it.

  // Takes up the models that are selected now.
  void FollowSelection();
  // The same, unless one of the three is still being downloaded.
  void ReinitializeSpeechIntelligence();
  // A new model waits for the end of the call, or for the others.
  void DeferInitialization() { qsi_init_deferred_ = true; }
  bool IsInitializationDeferred() const { return qsi_init_deferred_; }

  // Where the engines push their sound.
  QSIController& controller() { return qsi_controller_; }

 private:
  std::optional<QsiRuntimeConfig> WithSelectedModels() const;
  void StartInitialization(const QsiRuntimeConfig& config);
  void RunInitialization(const QsiRuntimeConfig& config);
  void HandleFailedInitialization(const char* reason);
  void PostQsiModelsReadiness(bool ready) const;
  void PassOnRedacted(const QSITranscriptEvent& transcript) const;

  const EngineCallbacks& callbacks_;
  const Catalogue& model_discovery_;
  const ModelSwitchState& model_switch_state_;
  QSIController qsi_controller_;
  QsiRuntimeConfig qsi_config_;  // as it was given last, without the models' paths
  // The thread shares these three.
  std::atomic<bool> qsi_enabled_ = false;
  std::atomic<bool> qsi_init_running_ = false;
  std::atomic<bool> qsi_init_deferred_ = false;
  std::optional<Thread> qsi_init_thread_;
};

}  // namespace talvo::control
