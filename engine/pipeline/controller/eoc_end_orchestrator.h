// Holds a proposed end of call back for a while, and reports it only if nothing has withdrawn it by then: a
// farewell is often followed by one more question. At most one end is pending. Any thread may use it.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "common/threads.h"
#include "pipeline/records/qsi_events.h"

namespace talvo {

class EocEndOrchestrator {
 public:
  // The callback runs on the orchestrator's own thread. It may be empty; it may use or destroy the
  // orchestrator, but not throw.
  EocEndOrchestrator(std::function<void(const QSIEocEvent&)> callback, std::chrono::milliseconds delay);
  ~EocEndOrchestrator() { Shutdown(); }
  EocEndOrchestrator(const EocEndOrchestrator&) = delete;
  EocEndOrchestrator& operator=(const EocEndOrchestrator&) = delete;

  // Replaces the pending end, whatever its call, and begins the delay anew.
  void OnCandidate(QSIEocEvent event);
  // Withdraws the pending end if it is this call's. The reason is for the log.
  void CancelPending(const std::string& call_id, const std::string& reason);
  // Withdraws any, silently.
  void DropPending();

  // Ends the thread; a pending end is not reported. From one thread.
  void Shutdown();

 private:
  struct State;

  static void TimerLoop(State& state);

  const std::shared_ptr<State> state_;  // shared with the thread, which may outlive this object
  std::optional<Thread> thread_;
};

}  // namespace talvo
