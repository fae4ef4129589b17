// One pending end, and the thread that waits for its deadline.
#include "pipeline/controller/eoc_end_orchestrator.h"

#include <condition_variable>
#include <mutex>
#include <utility>

#include "common/log.h"
#include "talvo/enum_names.h"

namespace talvo {
namespace {

using Clock = std::chrono::steady_clock;

constexpr EnumNames kKindNames{{"Transfer", "Voicemail", "CleanEoc"}, "Unknown"};

}  // namespace

struct EocEndOrchestrator::State {
  const std::function<void(const QSIEocEvent&)> callback_;
  const std::chrono::milliseconds delay_;

  std::mutex mutex_;  // guards the rest
  std::condition_variable cv_;
  std::optional<QSIEocEvent> pending_;
  Clock::time_point deadline_;
  bool stop_ = false;
};

// The thread's lambda holds its own share of the state. If the callback destroys the orchestrator,
// TimerLoop() still has a valid mutex and stop_ to return to.
EocEndOrchestrator::EocEndOrchestrator(std::function<void(const QSIEocEvent&)> callback,
                                       std::chrono::milliseconds delay)
    : state_(new State{std::move(callback), delay}),
      thread_(std::in_place, "TalvoQsiEndTd", [state = state_] { TimerLoop(*state); }) {}

void EocEndOrchestrator::OnCandidate(QSIEocEvent event) {
  const std::lock_guard lock(state_->mutex_);
  Log().info("EocEndOrchestrator: pending end call_id='{}' kind={} delay_ms={}", event.call_id,
             kKindNames.Of(event.kind), state_->delay_.count());
  state_->pending_ = std::move(event);
  state_->deadline_ = Clock::now() + state_->delay_;
  // The thread may be in the wait that has no deadline, and would otherwise never learn of this
  // end.
  state_->cv_.notify_one();
}

void EocEndOrchestrator::CancelPending(const std::string& call_id, const std::string& reason) {
  const std::lock_guard lock(state_->mutex_);
  // A late cancel for call "A" must not withdraw an end that call "B" has proposed since.
  if (!state_->pending_ || state_->pending_->call_id != call_id) return;
  Log().info("EocEndOrchestrator: cancelled pending end call_id='{}' reason={}", call_id, reason);
  // No wake-up is needed: at the old deadline the loop finds nothing pending and goes back to
  // waiting.
  state_->pending_.reset();
}

void EocEndOrchestrator::DropPending() {
  const std::lock_guard lock(state_->mutex_);
  state_->pending_.reset();
}

void EocEndOrchestrator::Shutdown() {
  {
    const std::lock_guard lock(state_->mutex_);
    state_->stop_ = true;
    state_->cv_.notify_one();
  }
  // Done without the lock, which the loop must take again before it can see stop_ and end.
  thread_.reset();
}

void EocEndOrchestrator::TimerLoop(State& state) {
  std::unique_lock lock(state.mutex_);
  while (!state.stop_) {
    if (!state.pending_) {
      state.cv_.wait(lock);
    } else if (const Clock::time_point deadline = state.deadline_; Clock::now() < deadline) {
      // The deadline is a copy, since OnCandidate() may change deadline_ while the wait has
      // released the lock. Why the wait ended doesn't matter: the loop checks everything afresh.
      state.cv_.wait_until(lock, deadline);
    } else {
      const QSIEocEvent event = std::move(*state.pending_);
      state.pending_.reset();
      // The callback may call OnCandidate() or CancelPending(), which take this same mutex. From
      // here on the end can no longer be withdrawn.
      lock.unlock();
      Log().info("EocEndOrchestrator: confirmed end call_id='{}' kind={}", event.call_id,
                 kKindNames.Of(event.kind));
      if (state.callback_) state.callback_(event);
      lock.lock();
    }
  }
}

}  // namespace talvo
